import { json, type Routes } from "./server.ts";

/** Of the Bot API only getMe. Every token of the right form is a bot's, unless it says "invalid". */
export const telegramRoutes: Routes = {
  "GET /telegram/bot:token/getMe": ({ params: { token = "" } }) => {
    const id = /^(\d+):[\w-]+$/.exec(token)?.[1];
    if (!id || /invalid/i.test(token)) {
      return json({ ok: false, error_code: 401, description: "Unauthorized" }, 401);
    }
    const bot = { id: Number(id), is_bot: true, first_name: "Demo", username: `demo${id}_bot` };
    return json({ ok: true, result: bot });
  },
};
