import { expect, test } from "vitest";
import { visibleText } from "./visible-text.ts";

const inTags = (secret: string) =>
  secret.replace(/./g, (letter) => String.fromCodePoint(0xe0000 + letter.charCodeAt(0)));

test.each([
  ["\u202e0001\u202c EUR", "[hidden character]0001[hidden character] EUR"],
  [`Bye.${inTags("key=1")}`, "Bye.[5 hidden characters]"],
  ["😀\ufe0f\ufe01\u{e0101}", "😀\ufe0f[2 hidden characters]"],
  ["a\u200db\u00adc\u2800d\re\u2028f\0", "a_b_c_d_e_f_"],
  ["\u200f1 - 2", "_1 - 2"],
  [`Hi.${"\n \u00a0".repeat(60)}\n  key=1`, "Hi.\n[60 blank lines]\nkey=1"],
  [`ls${" ".repeat(300)}; rm -r .`, "ls[300 blanks]; rm -r ."],
])("%j is shown as %j", (text, shown) => {
  expect(visibleText(text)).toBe(shown.replaceAll("_", "[hidden character]"));
});

test.each([
  "Two lines,\r\n\ta tab,\nno\u00a0break",
  "👩‍👩‍👧 👍🏽 ❤️‍🔥 ❤‍🔥 🏴󠁧󠁢󠁥󠁮󠁧󠁿 1️⃣ ☎︎ 🇳🇱",
  "សួស្តី\u200bពិភពលោក ภาษา\u200bไทย 葛\u{e0100}城市の辻\u{e0101}さん",
  "می\u200cخواهم ১ক্\u200dষ שלום!\u200f 100",
])("%j is shown as it is", (text) => expect(visibleText(text)).toBe(text));
