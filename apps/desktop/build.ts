import { build } from "vite";
import { bridge, main, page } from "./vite.config.ts";

await Promise.all([main, bridge, page].map((config) => build(config)));
