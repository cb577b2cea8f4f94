import { type RegisteredRouter, type RouteIds, useRouter } from "@tanstack/react-router";

/** False while a route only keeps the place of a screen that comes later: nothing leads there yet. */
export function useHasScreen(route: RouteIds<RegisteredRouter["routeTree"]>): boolean {
  return useRouter().routesById[route]?.options.component !== undefined;
}
