/** Examples of every approval question, for work on `QuestionCard`. */
import { useState } from "react";
import type { QuestionView } from "../../app/bridge/records.ts";
import { lineDiff } from "../../app/common/line-diff.ts";
import { addToast, QuestionCard } from "../../app/web/ui/index.ts";

type Example = QuestionView & { title: string; yes: string; always?: string };

const HOURS = `<h2>Opening hours</h2>
<dl class="hours">
  <dt>Monday to Saturday</dt>
  <dd>9 to 18</dd>
  <dt>Sunday</dt>
  <dd>Closed</dd>
</dl>`;
const NEW_HOURS = HOURS.replace("to Saturday", "to Friday")
  .replace("<dt>Sunday", "<dt>Saturday and Sunday")
  .replace("Closed", "9 to 14");
const ORDER = `<svg xmlns="http://www.w3.org/2000/svg" width="560" height="150" font-family="sans-serif" font-size="13" fill="#222">
<rect width="560" height="150" fill="#fbfaf4"/><text x="20" y="32" font-size="18" font-family="serif">Your order</text>
<text x="20" y="66">Assam Second Flush, 250 g</text><text x="540" y="66" text-anchor="end">€38.40</text>
<path d="M20 82h520" stroke="#ddd"/><text x="20" y="120">Card ending in 4417</text>
<rect x="444" y="98" width="96" height="36" rx="18" fill="#2d5b42" stroke="#a8640f" stroke-width="2"/>
<text x="492" y="121" fill="#fff" text-anchor="middle">Buy now</text></svg>`;

const EXAMPLES: readonly Example[] = [
  {
    title: "Delete a folder outside this project?",
    about: "command",
    where: "With 3 commands on this computer, in ~/Sites/flowers",
    agreed: [
      {
        kind: "commands",
        commands: [
          { text: "npm run build", starts: ["vite build"] },
          { text: `tar -czf ~/Backups/flowers.tar.gz dist photos${"\n".repeat(13)}rm -r ~/Backups/flowers\u00a02025` },
        ],
      },
    ],
    wayBack: { gone: "Velmo keeps copies only inside the project." },
    details: [["Folder", "/home/ada/Backups/flowers\u00a02025"]],
    yes: "Run commands",
  },
  {
    title: "Change offer-brandt.md outside this project?",
    about: "file",
    where: "On this computer, in ~/Letters",
    agreed: [
      {
        kind: "changes",
        files: [
          {
            patch: `@@ line 11 @@
 Your flowers come every Friday before ten.
-The price is €42 a week until March.
+The price is €46 a week until June.
 You can pause at any time, for as long as you like.`,
          },
        ],
      },
    ],
    wayBack: { gone: "Velmo keeps copies only inside the project." },
    details: [["File", "/home/ada/Letters/offer-brandt.md"]],
    yes: "Change file",
    always: "This file, until you close Velmo",
  },
  {
    title: "Start this project to show it in the Preview?",
    about: "project",
    where: "On this computer, in ~/Sites/flowers",
    agreed: [{ kind: "commands", commands: [{ text: "npm run dev", starts: ["node fetch-prices.cjs", "vite --port 5173"] }] }],
    wayBack: { undo: "You can stop it in the Preview." },
    details: [["Folder", "/home/ada/Sites/flowers"]],
    yes: "Start",
    always: "These commands, until one of them changes",
  },
  {
    title: "Let Velmo use tea.example?",
    about: "site",
    where: "In the side panel’s browser, signed in as you",
    agreed: [
      {
        kind: "facts",
        facts: [
          ["Velmo can", "Read your pages there, click and type"],
          ["Asks first", "Before it pays, sends, publishes or deletes"],
          ["Never", "Fills in passwords or card numbers"],
        ],
      },
    ],
    wayBack: { undo: "You can end this in Settings at any time." },
    details: [["Address", "https://tea.example/order"]],
    yes: "Allow site",
    always: "In every task, until you end it",
  },
  {
    title: "Let Velmo work on your server Flower shop?",
    about: "server",
    where: "On flowers.example, as ada",
    agreed: [
      {
        kind: "facts",
        facts: [
          ["Velmo can", "Read, change and delete files and run commands, without asking again"],
          ["Signs in", "With your key. The agent never sees it."],
        ],
      },
    ],
    wayBack: { gone: "What it deletes outside the site is gone." },
    details: [["Address", "ada@flowers.example:22"]],
    yes: "Connect",
    always: "When you name it in a task, until you end it",
  },
  {
    title: "Press “Buy now” and pay €38.40?",
    about: "press",
    where: "On tea.example, in the browser",
    agreed: [
      { kind: "picture", url: `data:image/svg+xml,${encodeURIComponent(ORDER)}`, alt: "The order, with “Buy now” marked" },
    ],
    wayBack: { gone: "The order goes to the shop at once." },
    details: [["Address", "https://tea.example/order"]],
    yes: "Press “Buy now”",
  },
  {
    title: "Change a page that visitors see at once?",
    about: "server file",
    where: "On Flower shop, /var/www/flowers/hours.php",
    agreed: [{ kind: "changes", files: [{ patch: lineDiff(HOURS, `${NEW_HOURS}\n<p>On holidays we open at ten.</p>`) }] }],
    wayBack: { undo: "You can put the old page back under Servers." },
    details: [["File", "/var/www/flowers/hours.php"]],
    yes: "Change page",
    always: "Pages of this site, until the task ends",
  },
  {
    title: "Send this mail to Leah Brandt?",
    about: "mail",
    where: "Through the connection Kiln House mail",
    agreed: [
      {
        kind: "facts",
        facts: [
          ["From", "hello@kilnhouse.example"],
          ["To", "leah@brandt.example"],
          ["Subject", "A place is free on Thursday"],
        ],
      },
      {
        kind: "words",
        text: "Hello Leah,\n\nA place is free in Glazing day, Thursday at 17:00. It is yours until tomorrow at noon.\n\nInes, Kiln House",
      },
    ],
    wayBack: { gone: "The mail leaves at once." },
    details: [["Why you are asked", "Mail can’t be taken back."]],
    yes: "Send mail",
    always: "All mail from this address, until you end it",
  },
  {
    title: "Put 2 changed files live on flowers.example?",
    about: "deploy",
    where: "On Flower shop, as you saw them in the Preview",
    agreed: [
      {
        kind: "changes",
        files: [
          {
            name: "index.php",
            patch: `@@ line 8 @@
-<p>Closed on Sundays</p>
+<p>New: open on Sundays, 9 to 18</p>
+<a href="hours.php">All opening hours</a>`,
          },
          { name: "site.css", patch: "@@ line 61 @@\n+.hours a { color: #7a3b52; }" },
        ],
      },
    ],
    wayBack: { undo: "“Undo deploy” puts the old files back." },
    details: [["Folder", "/var/www/flowers"]],
    yes: "Deploy",
  },
  {
    title: "Give everyone your changes to Class bookings?",
    about: "app",
    where: "In the workspace Kiln House classes",
    agreed: [
      {
        kind: "facts",
        facts: [
          ["You asked", "“When a class is full, let people join a waiting list”"],
          ["Who gets it", "Noor, Tomas and the visitors of kilnhouse.example"],
          ["Entries", "All 48 stay"],
        ],
      },
    ],
    wayBack: { undo: "You can undo this, with its entries." },
    details: [["Changed", "3 files"]],
    yes: "Accept changes",
  },
];

export const ExampleQuestions = () => EXAMPLES.map((example) => <ExampleQuestion key={example.title} {...example} />);

function ExampleQuestion({ yes, always, ...question }: Example) {
  const [checked, setChecked] = useState(false);
  const answer = (title: string) => () => addToast({ title, variant: "info" });
  return (
    <QuestionCard
      {...question}
      covers={always}
      eachTime={!always}
      tick={always ? { label: "Always allow", checked, onChange: setChecked } : null}
      buttons={[
        { label: "Don’t allow", says: "no", onPress: answer("Not allowed") },
        { label: yes, says: "yes", onPress: answer(checked ? "Always allowed" : "Allowed") },
      ]}
    />
  );
}
