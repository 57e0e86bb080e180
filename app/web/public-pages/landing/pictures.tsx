/** Illustrations of the product. Screen readers get one sentence for each, and nothing in them is interactive. */
import type { ReactNode } from "react";
import {
  AppWindow,
  ArrowUp,
  Brain,
  Check,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  CornerDownRight,
  FilePen,
  Mail,
  Pencil,
  Plug,
  Plus,
} from "../../ui/index.ts";

/**
 * Two elements are needed. The outer one carries the label for screen readers, and the inner one
 * is inert, which takes its content out of focus order, clicks and the accessibility tree. With
 * inert on the outer element, the label would be lost as well.
 */
const Picture = ({ of, className, children }: { of: string; className: string; children: ReactNode }) => (
  <div role="img" aria-label={of}>
    <div className={className} inert>
      {children}
    </div>
  </div>
);

/**
 * Places in each class. The letter in FilesPicture also says eight, as plain text, so it has to be
 * changed by hand.
 */
const PLACES = 8;
/**
 * Rows of the booking board. Day and time together form the React key, since Saturday occurs
 * twice, so no two classes may start at the same moment. No class may have more bookings than
 * there are places, or the number left would be negative.
 */
const CLASSES = [
  { day: "Mon", time: "18:00", name: "First time at the wheel", teacher: "Ines", booked: 8 },
  { day: "Tue", time: "10:00", name: "Hand building", teacher: "Tomas", booked: 5 },
  { day: "Wed", time: "18:00", name: "Wheel, second steps", teacher: "Ines", booked: 7 },
  { day: "Thu", time: "17:00", name: "Glazing day", teacher: "Noor", booked: 8 },
  { day: "Fri", time: "19:00", name: "Clay and wine", teacher: "Tomas", booked: 6 },
  { day: "Sat", time: "10:00", name: "Families", teacher: "Noor", booked: 8 },
  { day: "Sat", time: "14:00", name: "Open studio", teacher: "Ines", booked: 3 },
  { day: "Sun", time: "11:00", name: "Slow Sunday", teacher: "Tomas", booked: 4 },
];
/**
 * Computed, so that the headline agrees with the rows: 49 of 64 places with the present figures.
 */
const BOOKED = CLASSES.reduce((sum, { booked }) => sum + booked, 0);

/** A chat beside the app that it built. */
export function StudioPicture() {
  // The board is built from CLASSES, but the label, the chat and its count of eight classes are
  // fixed text. Adding or removing a class means editing them too.
  return (
    <Picture
      className="landing-studio"
      of="A pottery studio asks Velmo for a booking board, and it stands beside the chat, with eight classes and their free places."
    >
      <div className="chat">
        <p className="bar">
          <ChevronLeft /> Bookings for our classes
        </p>
        <p className="asked">We run eight pottery classes a week. Show who is coming and how many places are left.</p>
        <p className="step">
          <Brain /> Thought for 6s <ChevronRight />
        </p>
        <p className="step">
          <FilePen /> Wrote 4 files <ChevronRight />
        </p>
        <p className="said">Your booking board is ready. Each dot is a place, filled once somebody has booked it.</p>
        <p className="step">
          <Check /> Ada accepted changes
        </p>
        <div className="later">
          <p className="asked">Make the ones that are almost full stand out.</p>
          <p className="step">
            <Pencil /> Edited client.tsx <ChevronRight />
          </p>
          <p className="said">Classes with one or two places left now say so in red. Full ones step back.</p>
        </div>
        <div className="composer">
          <p className="next">
            <span>
              <CornerDownRight /> Add a waiting list
            </span>
            <span>
              <CornerDownRight /> Send reminders
            </span>
          </p>
          <div>
            <p>Ask a follow-up…</p>
            <p>
              <b>Build</b> <ChevronDown /> <Plus /> <Plug />
              <i>
                <ArrowUp />
              </i>
            </p>
          </div>
        </div>
      </div>
      <div className="made">
        <p className="bar">
          <AppWindow /> Class bookings
          <span>
            <b>App</b>
            <span>Code</span>
            <span>Connections</span>
          </span>
        </p>
        <div className="app">
          <header>
            <div>
              <strong>This week in the studio</strong>
              <p>
                <b>{BOOKED}</b> of {CLASSES.length * PLACES} places booked
              </p>
            </div>
            <span>Add booking</span>
          </header>
          <ul>
            {CLASSES.map(({ day, time, name, teacher, booked }) => {
              // With 8 booked, 0 are left and the row is full. With 7 or 6, 1 or 2 are left and it
              // is marked as few. With 5, 3 are left and it gets neither mark.
              const left = PLACES - booked;
              // The marks are undefined when they do not apply, because React would write false
              // into a data attribute as text, and a selector for the bare attribute would still
              // match. The number of bookings goes to the stylesheet as a custom property, to
              // which React adds no unit.
              return (
                <li key={day + time} data-full={left === 0 || undefined} data-few={(left > 0 && left < 3) || undefined}>
                  <p>
                    <b>{day}</b>
                    <span>{time}</span>
                  </p>
                  <p>
                    <b>{name}</b>
                    <span>with {teacher}</span>
                  </p>
                  <span className="places" style={{ "--booked": booked } as React.CSSProperties} />
                  <em>{left ? `${left} left` : "Full"}</em>
                </li>
              );
            })}
          </ul>
        </div>
      </div>
    </Picture>
  );
}

/**
 * Each row is a name followed by its parts in the order of the table's headings: feldspar, silica,
 * whiting. The parts serve as React keys of their cells, so the numbers within one row must
 * differ.
 */
const GLAZES = [
  ["Clear", 40, 25, 20],
  ["Celadon", 44, 26, 18],
  ["Tenmoku", 46, 24, 17],
  ["Chun", 42, 30, 18],
  ["Shino", 68, 12, 4],
  ["Ash white", 38, 22, 24],
];

export function FilesPicture() {
  return (
    <Picture className="landing-files" of="A letter about the spring term and a sheet of glaze recipes, both made by Velmo.">
      <div className="letter">
        <strong>Spring term</strong>
        <p>Eight classes a week, from 12 January. Each has eight places.</p>
        <p>Clay, glaze and firing are included. Bring an apron, and short nails for the wheel.</p>
        <p>Places go in the order you write to us.</p>
      </div>
      <div className="sheet">
        <strong>Glaze recipes</strong>
        <table>
          <thead>
            <tr>
              {["Glaze", "Feldspar", "Silica", "Whiting"].map((name) => (
                <th key={name}>{name}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {GLAZES.map(([name, ...parts]) => (
              <tr key={name}>
                <td>{name}</td>
                {parts.map((part) => (
                  <td key={part}>{part}</td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </Picture>
  );
}

/**
 * Columns are fixed: two characters for the line number, one for the sign, then the code. The text
 * therefore starts at the left margin, and single-digit numbers are padded with a space. Whole
 * lines are React keys; the numbers 9 and 10 occur twice, but their signs keep the lines distinct.
 */
const DIFF = `8  export function Menu({ prices }) {
9 −  const rye = "4.20";
10−  const oat = "3.90";
9 +  const loaves = prices.filter(
10+    (bread) => bread.baked,
11+  );
12   return (
13     <section>
14       <h2>Bread today</h2>`.split("\n");
/**
 * Used with split, which also returns what the groups captured. Each match thus adds three
 * entries, of which two are undefined, between the plain pieces. The words listed are just those
 * in the diff above, so new code there may need new ones.
 */
const COLOURED = /\b(export function|const|return)\b|("[^"]*")|\b(Menu|filter|baked|section|h2)\b/;
/**
 * Class names by position in the split result: plain text, then one for each group in order. In
 * the line with rye, the quoted price is at index 6, and 6 % 4 gives text. A further group in the
 * pattern needs a further entry here and a modulus of 5.
 */
const KINDS = ["plain", "word", "text", "name"];

/** A diff of a file in the person's project. */
export function CodePicture() {
  // Each line is cut at its fixed columns and its code is split into coloured pieces. Empty and
  // undefined pieces are skipped, but still count in the index, which keeps the class names right.
  // The newline is put back because splitting the diff removed it. The counts of added and removed
  // lines are fixed text, to be kept in step with the diff.
  return (
    <Picture className="landing-code" of="A change to a project’s file menu.tsx: three lines added, two removed.">
      <div>
        <p>
          menu.tsx <ins>+3</ins> <del>−2</del>
        </p>
        <pre>
          {DIFF.map((line) => (
            <span key={line} data-change={line[2]}>
              <i>{line.slice(0, 2)}</i>
              <i>{line[2]}</i>
              {line
                .slice(3)
                .split(COLOURED)
                .map((piece, index) => piece && <b key={index} className={KINDS[index % 4]} children={piece} />)}
              {"\n"}
            </span>
          ))}
        </pre>
      </div>
    </Picture>
  );
}

/** An approval before an e-mail is sent. */
export function ApprovalPicture() {
  // The class, day and time repeat an entry of CLASSES as plain text, so a change there has to be
  // made here as well. Deny and Approve are spans, as nothing here can be clicked.
  return (
    <Picture className="landing-approval" of="Velmo asks before it sends a mail: Deny or Approve.">
      <p>
        <i>
          <Mail />
        </i>
        <span>
          <b>Send a mail to Leah Brandt</b>
          <small>hello@kilnhouse.example</small>
        </span>
      </p>
      <p>A place is free in Glazing day, Thursday at 17:00. It is yours until tomorrow at noon.</p>
      <p>
        <span>Deny</span>
        <span>Approve</span>
      </p>
    </Picture>
  );
}
