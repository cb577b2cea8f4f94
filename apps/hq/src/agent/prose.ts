/** Text that reads like real replies and is the same every time: for long replies and full folders. */

const SENTENCES = [
  "The supplier moved the delivery to Thursday, so the tasting can start a day later.",
  "I compared the three offers and the second one saves about forty euros a month.",
  "Two of the twelve files still use the old date format.",
  "The tests pass again after the path was corrected in one place.",
  "You asked for the short version: it works, and nothing else has to change.",
  "Rain is likely in the afternoon, so I would take the earlier train.",
  "The figures for March were counted twice, which explains the odd total.",
  "Here is what I would do next, in the order of effort.",
  "The landlord answers within a day and wants the meter reading as a photo.",
  "Most of the time goes into reading the large table, not into writing it.",
  "I left your own notes as they were and added mine below.",
  "If the reply is late again, a second reminder on Monday is friendly enough.",
  "The recipe also works with oat milk, but it needs two minutes longer.",
  "There is one open question about the colour of the logo.",
  "The backup ran at three in the morning and took eleven minutes.",
];

const CODE = `\`\`\`ts
export function total(items: readonly Item[]): number {
  return items.reduce((sum, item) => sum + item.price * item.count, 0);
}
\`\`\``;

const sentence = (number: number): string => SENTENCES[number % SENTENCES.length] ?? "";

/** A few sentences, chosen by the number. */
export const paragraph = (number: number, sentences = 3): string =>
  Array.from({ length: sentences }, (_, at) => sentence(number * 7 + at * 4)).join(" ");

/** Markdown with paragraphs, headings, lists and code, of exactly so many words. */
export function longText(words: number): string {
  const blocks: string[] = [];
  let count = 0;
  for (let number = 0; count < words; number += 1) {
    const block = blockOf(number);
    count += block.split(/\s+/).length;
    blocks.push(block);
  }
  const pieces = blocks.join("\n\n").match(/\S+\s*/g) ?? [];
  return pieces.slice(0, words).join("").trimEnd();
}

function blockOf(number: number): string {
  if (number % 12 === 0) return `## Chapter ${number / 12 + 1}`;
  if (number % 12 === 5) return [1, 2, 3].map((at) => `- ${sentence(number + at)}`).join("\n");
  if (number % 12 === 9) return CODE;
  return paragraph(number, 4);
}

/** One class of so many lines: no line but its first and last stands at the margin. */
export function longCode(lines: number): string {
  const method = (number: number) => [
    `  /** ${sentence(number)} */`,
    `  total${number}(items: readonly Item[], discount = ${number % 10}): string {`,
    "    const sum = items.reduce((sum, item) => sum + item.price * item.count, 0);",
    `    return sum > discount ? \`\${sum - discount} euros\` : "nothing to pay";`,
    "  }",
    "",
  ];
  const body = numbers(lines).flatMap(method);
  return ["```ts", "export class Till {", ...body.slice(0, lines - 2), "}", "```"].join("\n");
}

export function longTable(rows: number): string {
  const row = (number: number) =>
    `| ${number} | **Order ${1000 + number}** | ${sentence(number)} | ${(number * 3.7).toFixed(2)} |`;
  const head = ["| No. | Order | Note | Cost |", "|---|---|---|---:|"];
  return [...head, ...numbers(rows).map(row)].join("\n");
}

export const longList = (items: number): string =>
  numbers(items)
    .map((number) => `${number}. **Step ${number}:** ${sentence(number)}`)
    .join("\n");

const numbers = (count: number): number[] => Array.from({ length: count }, (_, at) => at + 1);
