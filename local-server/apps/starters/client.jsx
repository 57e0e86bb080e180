import { useEffect, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { empty, fields, heading, tick, total } from "./about.js";
import "./style.css";

const LOOK_MS = 5_000;
const WAIT_MS = 1_000;
/** Waits before a retry. Ends at once when the page is closed: the studio forwards a call sent then as soon as there is a connection. */
const pause = () =>
  new Promise((resolve) => {
    setTimeout(resolve, LOOK_MS);
    addEventListener("pagehide", resolve, { once: true });
  });
const NOTHING = Object.fromEntries(fields.map(({ name, initial }) => [name, initial ?? ""]));
const [main, ...others] = fields;
const Name = tick ? "label" : "div";
const number = new Intl.NumberFormat(undefined, { maximumFractionDigits: 2 });
const shown = ({ type }, value) => {
  if (value === "") return "";
  if (type === "date") return new Date(`${value}T12:00`).toLocaleDateString(undefined, { day: "numeric", month: "short" });
  return type === "number" ? number.format(value) : value;
};
const inWords = (entry) =>
  `“${fields
    .map((field) => shown(field, entry[field.name]))
    .filter(Boolean)
    .join(", ")}”`;

function App() {
  const [entries, setEntries] = useState(null);
  const [values, setValues] = useState(NOTHING);
  const [problem, setProblem] = useState("");
  const [lineProblem, setLineProblem] = useState("");
  const [unsent, setUnsent] = useState([]);
  const [removed, setRemoved] = useState(null);
  const first = useRef(null);
  const waiting = useRef(null);

  /** Runs a call and shows the list that it returns. Shows the error message if it fails. */
  async function run(work, say = setProblem) {
    try {
      setEntries(await work());
      say("");
      return true;
    } catch (error) {
      say(error.message);
      return false;
    }
  }
  useEffect(() => {
    const look = () => document.hidden || run(() => brimlo.list(), setLineProblem);
    look();
    const timer = setInterval(look, LOOK_MS);
    return () => clearInterval(timer);
  }, []);

  // Fire an input event, so that the page counts as having unsaved input: before an update to a newer version, the person is asked.
  useEffect(() => {
    if (unsent.length) waiting.current.dispatchEvent(new Event("input", { bubbles: true }));
  }, [unsent]);

  /** Sends an entry repeatedly until it is stored. The server recognizes repeated calls by the entry's key. */
  async function add(entry) {
    const showWaiting = () => setUnsent((others) => [...new Set([...others, entry])]);
    // When offline, a call waits and doesn't fail.
    const late = setTimeout(showWaiting, WAIT_MS);
    while (!(await run(() => brimlo.add(entry)))) {
      showWaiting();
      await pause();
    }
    clearTimeout(late);
    setUnsent((others) => others.filter((other) => other !== entry));
    setRemoved(null);
  }
  function submit(event) {
    event.preventDefault();
    // The server returns the message about the missing field.
    if (fields.some(({ name, optional }) => !optional && !values[name].trim())) return run(() => brimlo.add(values));
    setProblem("");
    add({ ...values, key: String(Math.random()) });
    // The next entry can be typed while this one is being sent.
    setValues({ ...NOTHING, ...Object.fromEntries(fields.filter(({ keep }) => keep).map(({ name }) => [name, values[name]])) });
    first.current.focus();
  }
  async function remove(entry) {
    if (await run(() => brimlo.remove(entry.id))) setRemoved(entry);
  }
  async function restore() {
    if (await run(() => brimlo.restore(removed))) setRemoved(null);
  }
  const counted = entries?.filter(({ ticked }) => !total.ticked || ticked) ?? [];
  const sum = total.field ? counted.reduce((sum, entry) => sum + Number(entry[total.field] || 0), 0) : null;
  return (
    <>
      <header>
        <h1>{heading}</h1>
        {entries?.length > 0 && (
          <p>
            <strong>{sum === null ? entries.filter(({ ticked }) => !ticked).length : number.format(sum)}</strong> {total.label}
          </p>
        )}
      </header>
      <form onSubmit={submit}>
        {fields.map(({ name, label, type }, index) => (
          <label key={name} className={index ? "" : "main"}>
            {label}
            <input
              ref={index ? null : first}
              type={type}
              step={type === "number" ? "any" : undefined}
              value={values[name]}
              onChange={(event) => setValues({ ...values, [name]: event.target.value })}
            />
          </label>
        ))}
        <button type="submit">Add</button>
      </form>
      <p role="status" className="status">
        {problem || lineProblem}
        <span ref={waiting}>{unsent.length > 0 && ` Not added yet: ${unsent.map(inWords).join(", ")}.`}</span>
        {!problem && removed && (
          <>
            Removed “{removed[main.name]}”.{" "}
            <button type="button" className="quiet" onClick={restore}>
              Undo
            </button>
          </>
        )}
      </p>
      {entries?.length === 0 && <p className="empty">{empty}</p>}
      <ul>
        {entries?.map((entry) => (
          <li key={entry.id} className={entry.ticked && !total.ticked ? "done" : ""}>
            <Name className="name">
              {tick && (
                <input
                  type="checkbox"
                  aria-label={`${tick}: ${entry[main.name]}`}
                  checked={entry.ticked}
                  onChange={() => run(() => brimlo.tick(entry.id, !entry.ticked))}
                />
              )}
              <span>{entry[main.name]}</span>
            </Name>
            {others.map((field) => (
              <span key={field.name} className={field.type}>
                {shown(field, entry[field.name])}
              </span>
            ))}
            <button type="button" className="quiet" aria-label={`Remove ${entry[main.name]}`} onClick={() => remove(entry)}>
              <svg viewBox="0 0 16 16" aria-hidden="true">
                <path d="m4 4 8 8m0-8-8 8" />
              </svg>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}
createRoot(document.body.appendChild(document.createElement("main"))).render(<App />);
