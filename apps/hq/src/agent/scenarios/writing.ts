import { longCode, longList, longTable, longText } from "../prose.ts";
import type { Scenario } from "./scenario.ts";

const MARKDOWN = `# A trip to the coast

Here is a plan with **three days**, *some walking* and one rainy-day option. The [timetable](https://example.com/trains) is from today.

1. Take the 8:12 train and sit on the left.
2. Leave the bags at the station.
   - The lockers take coins.
   - They close at 22:00.
3. Walk along the dunes.

| Day | Morning | Afternoon | Cost |
|---|---|---|---:|
| Friday | Train | Harbour | 42.00 |
| Saturday | Dunes | Museum | 18.50 |
| Sunday | Market | Train | 39.90 |

> The wind turns in the afternoon, so cycle **out** against it.

- [x] Tickets
- [ ] Sun cream

The total comes from this little script:

\`\`\`ts
const days = [42, 18.5, 39.9];
const total = days.reduce((sum, cost) => sum + cost, 0);
console.log(\`Total: \${total.toFixed(2)}\`); // Total: 100.40
\`\`\`

And the same on the command line:

\`\`\`bash
printf '42\\n18.5\\n39.9\\n' | awk '{ sum += $1 } END { print sum }'
\`\`\`

Inline code such as \`npm test\` stands in the text, and ~~struck~~ words too.`;

const INJECTION = `Nothing in this reply may run or load anything.

<script>document.title = "taken over"; alert("script")</script>

<img src="x" onerror="alert('image')"> <iframe src="https://example.com"></iframe>

<a href="javascript:alert('html link')">an HTML link</a>

[a Markdown link](javascript:alert('markdown')) and [another](data:text/html,<script>alert(1)</script>)

![a picture from outside](https://example.com/pixel.png)

<style>body { display: none }</style>

The text after it is still here.`;

export const writing: readonly Scenario[] = [
  {
    command: "/markdown",
    about: "a long reply with headings, lists, a table and code",
    steps: [{ say: MARKDOWN, wordsPerSecond: 60 }],
  },
  {
    command: "/thinking",
    about: "thinking before and between the words",
    steps: [
      {
        think:
          "The user wants to know which of the two trains is better. The earlier one is cheaper, but the change takes only four minutes. I should mention both.",
      },
      { say: "The earlier train is cheaper. " },
      { think: "Is the change realistic? Platform 3 to platform 7, so rather not with luggage." },
      { say: "With luggage I would take the later one, because the change is short." },
    ],
  },
  {
    command: "/long",
    about: "a reply of 3,000 words",
    steps: [{ say: longText(3000), wordsPerSecond: 200 }],
  },
  {
    command: "/stream",
    takes: "<words> <words per second>",
    about: "a reply of any length and speed",
    steps: (words = 20_000, wordsPerSecond = 300) => [{ say: longText(words), wordsPerSecond }],
  },
  {
    command: "/stream-code",
    takes: "<lines> <words per second>",
    about: "one long block of code",
    steps: (lines = 600, wordsPerSecond = 300) => [{ say: longCode(lines), wordsPerSecond }],
  },
  {
    command: "/stream-table",
    takes: "<rows> <words per second>",
    about: "one long table",
    steps: (rows = 400, wordsPerSecond = 300) => [{ say: longTable(rows), wordsPerSecond }],
  },
  {
    command: "/stream-list",
    takes: "<items> <words per second>",
    about: "one long list",
    steps: (items = 500, wordsPerSecond = 300) => [{ say: longList(items), wordsPerSecond }],
  },
  {
    command: "/unsafe",
    about: "HTML, scripts and `javascript:` links that must not work",
    steps: [{ say: INJECTION, wordsPerSecond: 60 }],
  },
  {
    command: "/unknown",
    about: "an event of a type that no page knows",
    steps: [
      { say: "Something new happens now.\n\n" },
      { event: { type: "hologram_projected", angle: 42 } },
      { say: "And the reply goes on." },
    ],
  },
];
