/*
 * Lets an admin choose which templates are offered as standard formats, in which order and under
 * which names. Promoting, switching, moving, renaming and removing go through one `change`
 * function, which queues the work, reports a failure as a toast and then reloads the settings. New
 * values therefore come back as props and aren't written into local state first. Text fields keep
 * a draft, save it when they lose the focus, and are disabled while changes are waiting or
 * running.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useId, useState } from "react";
import type { AdminFormatEntry, AdminSettings, FormatChanges, OutputName } from "../../../server-api/index.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { OUTPUT_FORMAT_ICON_NAMES, outputFormatIcon } from "../foundation/output-format-icons.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AdminStub } from "../foundation/session/admin-api.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { newOutputLabel } from "../foundation/use-output-formats.ts";
import { OutputFormatThumbnail } from "../studio/output-drawing.tsx";
import {
  ArrowDown,
  ArrowUp,
  addToast,
  Button,
  ChevronRight,
  IconButton,
  Menu,
  MenuItem,
  MenuLabel,
  Pill,
  Plus,
  Popover,
  Switch,
  TextInput,
  TriangleAlert,
} from "../ui/index.ts";
import type { Admin } from "./use-admin.ts";

/**
 * `declared` is missing if the template doesn't say what it produces, and also for the admin's own
 * templates, which are listed without that information. The menu then says that the format still
 * needs a name.
 */
type Candidate = { id: string; title: string; declared?: OutputName };
/**
 * Returns nothing, so a caller can't wait for the result. The outcome becomes visible through the
 * reloaded settings or a toast.
 */
type Change = (work: (admin: AdminStub) => PromiseLike<void>) => void;

/** Templates that can become a standard format: featured templates first, then the administrator's own. */
const candidatesFor = defineQuery(
  async (api: AccountStub): Promise<Candidate[]> => {
    // The two requests run side by side. If either fails, the query fails as a whole, with no
    // partial list.
    const [featured, own] = await Promise.all([api.listFeaturedBlueprints(), api.listOwnBlueprints()]);
    // The conditional spread omits `declared` altogether when there is no output, instead of
    // setting it to undefined.
    const known = featured.map(({ id, metadata: { title, output } }) => ({ id, title, ...(output && { declared: output }) }));
    // A template may be both featured and the admin's own. The featured entry is kept because it
    // can carry the declared names: featured a, b and own b, c give a, b, c.
    const ids = new Set(known.map(({ id }) => id));
    // A missing title becomes an empty string, which the menu replaces with "Untitled blueprint".
    return [...known, ...own.filter(({ id }) => !ids.has(id)).map(({ id, title = "" }) => ({ id, title }))];
  },
  { what: "promotable blueprints", freshFor: 0 },
);
/**
 * An entry has to be switched on, have a name and still have its template. The result can be
 * undefined instead of false, so use it as a condition, not as a strict boolean.
 */
const isOffered = ({ enabled, output, missing }: AdminFormatEntry) => enabled && output && !missing;

/** The standard formats: templates that are offered by name wherever a task or workspace is created. */
export function FormatsPanel({ admin, settings, reload }: Admin) {
  const { authenticatedApi } = useAuthenticatedApi();
  // Until the query has a value the list is empty, which also keeps the "Promote a blueprint"
  // button disabled.
  const { value: known = [] } = useQuery(candidatesFor, authenticatedApi);
  // Holds the id of the expanded entry, so at most one is open at a time and opening another
  // closes it.
  const [open, setOpen] = useState<string | null>(null);
  // A counter and not a flag, because changes can overlap: with two queued, the end of the first
  // leaves 1, and the fields stay disabled until the second is done too.
  const [underWay, setUnderWay] = useState(0);
  // The initializer creates the queue once per mounted panel. A new queue on each render would
  // know nothing of the work waiting in the previous one.
  const [inQueue] = useState(createKeyedQueue);
  const { formats }: AdminSettings = settings;
  // Leaves out templates that already have an entry, even one that is switched off, so the menu
  // doesn't offer to promote them again.
  const candidates = known.filter(({ id }) => !formats.some(({ blueprintId }) => blueprintId === id));
  const offered = formats.filter(isOffered);

  /** Queues changes. A click outside a field saves that field and may trigger a second change: both must be applied. */
  const change: Change = (work) => {
    // Counted before the work is queued, so that the time spent waiting for earlier changes counts
    // as busy as well.
    setUnderWay((count) => count + 1);
    // The fixed key puts changes to different entries into the same line. They must not overlap,
    // since moving an entry reads the whole order and writes it back.
    void inQueue("formats", async () => {
      try {
        // A failure ends in the catch below, so the reload and the countdown still follow, and
        // later changes get their turn.
        await work(admin);
      } catch (error) {
        console.error("Format update failed:", error);
        addToast({ title: "Couldn't update standard formats", variant: "error" });
      }
      // Runs after a failure too, so the list shows what the server really holds. It has to finish
      // before the count drops: otherwise the fields would be enabled for a moment with the old
      // values.
      await reload();
      setUnderWay((count) => count - 1);
    });
  };
  // `by` is one step up or down. The order is worked out inside the queued work, so two quick
  // clicks on "Move down" move the entry two places, the second starting from where the first left
  // it.
  const move = (id: string, by: 1 | -1) =>
    change(async (admin) => {
      // Read afresh, because the `formats` of this render may be older than changes queued before
      // this one.
      const now = (await admin.getSettings()) as AdminSettings;
      const ids = now.formats.map(({ blueprintId }) => blueprintId);
      const from = ids.indexOf(id);
      // A change ahead in the queue may have removed the entry. Without this check, an index of -1
      // would make `splice` take out the last entry instead.
      if (from < 0) return;
      // The inner `splice` runs first, as an argument, so the target index applies to the
      // shortened list. Moving b down in a, b, c: a, c remain, and inserting at 1 + 1 = 2 gives a,
      // c, b. `Math.max` holds the first entry in place when it is moved up, since an index of -1
      // would count from the end. An index beyond the end is clamped by `splice` itself.
      ids.splice(Math.max(0, from + by), 0, ...ids.splice(from, 1));
      await admin.setFormatOrder(ids);
    });

  return (
    <div className="mx-auto grid max-w-[1080px] gap-4">
      <header>
        <h2 className="font-semibold">Standard formats</h2>
        <p className="mt-1 text-small text-ink-soft">
          A promoted blueprint is offered by name (“New Doc”, “New Slides”) wherever people start something, and the agent is told
          to prefer it over building the same thing from scratch.
        </p>
      </header>
      <section className="rounded-card bg-sunken p-4" aria-label="What people will see">
        <h3 className="pb-2 text-small font-medium text-ink-soft">What people will see</h3>
        <div className="flex flex-wrap gap-1.5">
          {offered.map(({ blueprintId, output }) => (
            <span
              key={blueprintId}
              className="flex h-7 items-center gap-1.5 rounded-control border border-line bg-surface px-2.5"
            >
              <FormatIcon name={output?.icon} />
              {output && newOutputLabel(output)}
            </span>
          ))}
          {!offered.length && "Nothing yet. People will only see “New workspace”."}
        </div>
        <p className="pt-2 text-small text-ink-soft">
          In the composer’s + menu, the command palette, and on an empty Outputs page, in this order.
        </p>
      </section>
      {formats.length ? (
        <ul className="ui-card divide-y divide-line">
          {formats.map((entry, index) => (
            <FormatEntry
              key={entry.blueprintId}
              entry={entry}
              open={open === entry.blueprintId}
              busy={underWay > 0}
              onToggle={() => setOpen(open === entry.blueprintId ? null : entry.blueprintId)}
              change={change}
              onUp={index > 0 ? () => move(entry.blueprintId, -1) : undefined}
              onDown={index < formats.length - 1 ? () => move(entry.blueprintId, 1) : undefined}
            />
          ))}
        </ul>
      ) : (
        <section className="ui-card p-5">
          <h3 className="font-medium">No standard formats yet</h3>
          <p className="text-ink-soft">
            Promote a blueprint to offer it by name wherever people start something, and to have the agent prefer it over building
            the same thing from scratch.
          </p>
        </section>
      )}
      <div>
        <Menu
          trigger={
            <Button disabled={!candidates.length}>
              <Plus />
              Promote a blueprint
            </Button>
          }
        >
          <MenuLabel>Offer as a standard format</MenuLabel>
          {candidates.map(({ id, title, declared }) => (
            <MenuItem
              key={id}
              icon={<FormatIcon name={declared?.icon} />}
              onSelect={() => change((admin) => admin.promoteFormat(id))}
            >
              {title || "Untitled blueprint"}
              <span className="block text-small text-ink-soft">
                {declared ? `Produces ${declared.plural}` : "No declared format. You’ll name it."}
              </span>
            </MenuItem>
          ))}
        </Menu>
      </div>
    </div>
  );
}

/**
 * An entry without an output has no icon name, so the lookup must return a component for undefined
 * as well.
 */
function FormatIcon({ name }: { name?: string }) {
  const Icon = outputFormatIcon(name);
  return <Icon className="size-4 flex-none text-ink-soft" />;
}

type EntryProps = {
  entry: AdminFormatEntry;
  open: boolean;
  /** A change is being saved: the fields show the new values after the reload. */
  busy: boolean;
  onToggle: () => void;
  /**
   * Passed down from the panel, so that the controls of every entry use the same queue.
   */
  change: Change;
  /**
   * Left out for the first entry, as `onDown` is for the last. The missing handler is what
   * disables the arrow button.
   */
  onUp?: () => void;
  onDown?: () => void;
};

function FormatEntry({ entry, open, busy, onToggle, change, onUp, onDown }: EntryProps) {
  const { blueprintId, output, missing, bundled, enabled, blueprintTitle } = entry;
  const details = useId();
  // Falls back from the output's name to the template's title and then to its id, so that a row
  // has a heading even when the title is empty. The switch uses it in its accessible name too.
  const title = output ? newOutputLabel(output) : blueprintTitle || blueprintId;
  // The deleted template is checked first, because such an entry may still have an output, and its
  // usual text would then hide the problem.
  const line = missing
    ? "Blueprint deleted. Remove this entry."
    : output
      ? `${blueprintTitle} · shown under ${output.plural} on Outputs`
      : "This blueprint doesn’t declare what it produces. Give it a name to offer it.";
  // The arrows of a closed entry are made transparent, not removed, so they keep their space and
  // can still be reached with the Tab key. Focus anywhere in the row then makes them visible.
  const quiet = open ? "" : "opacity-0 group-focus-within:opacity-100 group-hover:opacity-100";
  return (
    <li className="group">
      <div className="flex items-center gap-2 py-2 pr-5 pl-3">
        <button
          type="button"
          aria-expanded={open}
          aria-controls={details}
          className="flex min-w-0 flex-1 items-center gap-3 rounded-control px-2 py-1 text-left"
          onClick={onToggle}
        >
          <ChevronRight className={`size-3.5 flex-none text-ink-faint transition-transform ${open ? "rotate-90" : ""}`} />
          {missing ? (
            <TriangleAlert className="flex-none text-warn" aria-label="This blueprint no longer exists" />
          ) : (
            <FormatIcon name={output?.icon} />
          )}
          <span className="min-w-0">
            <span className="flex items-center gap-2">
              <strong className="truncate font-semibold">{title}</strong>
              {bundled && <Pill tone="outline">Bundled</Pill>}
              {!enabled && !missing && <Pill>Off</Pill>}
              {!output && !missing && <Pill tone="bad">Needs a name</Pill>}
            </span>
            <span className="block truncate text-small text-ink-soft">{line}</span>
          </span>
        </button>
        <IconButton label="Move up" size="small" className={quiet} disabled={!onUp} onClick={onUp}>
          <ArrowUp />
        </IconButton>
        <IconButton label="Move down" size="small" className={quiet} disabled={!onDown} onClick={onDown}>
          <ArrowDown />
        </IconButton>
        <Switch
          aria-label={`Offer ${title}`}
          checked={enabled && !missing}
          disabled={missing}
          onCheckedChange={(on) => change((admin) => admin.updateFormat(blueprintId, { enabled: on }))}
        />
      </div>
      {open && (
        <div id={details} className="grid gap-5 border-t border-line px-5 py-4 pl-[46px]">
          {missing ? (
            <div className="flex items-center gap-4">
              <p className="flex-1 text-ink-soft">
                The blueprint behind this format was deleted, so nobody is offered it. Remove the entry.
              </p>
              <Button onClick={() => change((admin) => admin.removeFormat(blueprintId))}>Remove</Button>
            </div>
          ) : (
            <FormatDetails entry={entry} busy={busy} change={change} />
          )}
        </div>
      )}
    </li>
  );
}

/**
 * Rendered for entries whose template still exists. `output` can be missing even so, as long as
 * nobody has given the format a name.
 */
function FormatDetails({ entry, busy, change }: Pick<EntryProps, "entry" | "busy" | "change">) {
  // With an empty object as the default, the fallbacks below can read single overrides without
  // checking for the object first.
  const { blueprintId, output, bundled, enabled, declared, overrides = {}, agentHint, blueprintDescription } = entry;
  // Sends only the fields that are passed in, so saving a name doesn't touch the hint or the
  // switch.
  const update = (changes: FormatChanges) => change((admin) => admin.updateFormat(blueprintId, changes));
  // Null stands for "no override". It is sent for an empty name and also for one equal to the
  // declared name: with "Deck" declared, typing "Slides" sends "Slides", while "Deck" or nothing
  // sends null. An override that merely repeated the declared name would hide later changes to it.
  const rename = (part: keyof OutputName, name: string) =>
    update({ overrides: { [part]: name && name !== declared?.[part] ? name : null } });
  // The output in effect comes first. The override matters while there is no output yet, for
  // instance when an icon was chosen before a name, and it keeps that choice visible. The two name
  // fields below do the same.
  const icon = output?.icon ?? overrides.icon;
  return (
    <>
      <Group
        title="How it’s presented"
        help={`Leave a field empty to use the name the blueprint declares. ${bundled ? "A bundled blueprint can change its declared names when this deployment updates; a value you type here stays as you set it. " : ""}Applies to outputs made from now on — existing ones keep the name they were made with.`}
      >
        <div className="flex flex-wrap items-end gap-3">
          <div className="grid gap-1.5">
            <span className="font-medium">Icon</span>
            <IconChoice icon={icon} onChoose={(name) => rename("icon", name)} />
          </div>
          <AutoSaveField
            label="Name"
            shown={output?.noun ?? overrides.noun ?? ""}
            declared={declared?.noun}
            disabled={busy}
            onKeep={(name) => rename("noun", name)}
          />
          <AutoSaveField
            label="Plural"
            shown={output?.plural ?? overrides.plural ?? ""}
            declared={declared?.plural}
            disabled={busy}
            onKeep={(name) => rename("plural", name)}
          />
          <figure className="w-28 text-center text-small text-ink-soft max-md:hidden">
            <OutputFormatThumbnail icon={icon ?? ""} />
            <figcaption className="pt-1">On Outputs</figcaption>
          </figure>
        </div>
      </Group>
      <Group
        title="How the agent picks it"
        help="Standard formats are listed first in the agent’s catalog, as the entry below — the blueprint’s own description does most of the work. Add a hint only if the agent needs to know when to prefer this format over another one."
      >
        <AutoSaveField
          label="Hint"
          shown={agentHint}
          placeholder="e.g. prefer for customer-facing decks"
          disabled={busy}
          onKeep={(hint) => update({ agentHint: hint })}
        />
        {output && (
          <div className="rounded-control bg-sunken px-3 py-2 font-mono text-small text-ink-soft">
            “{output.noun}” — a standard format on this deployment{agentHint && ` -- ${agentHint}`}
            {blueprintDescription && <span className="block">{blueprintDescription}</span>}
          </div>
        )}
      </Group>
      <div className="flex items-center gap-4 text-small text-ink-soft">
        <p className="flex-1">
          {enabled
            ? "Turning this off removes it from the menus above and from the agent’s catalog. Outputs already made from it keep working. "
            : "Currently hidden from the menus above and from the agent’s catalog. "}
          {bundled && "It ships with the deployment, so it stays in this list either way."}
        </p>
        {!bundled && (
          <Button size="small" onClick={() => change((admin) => admin.removeFormat(blueprintId))}>
            Stop offering
          </Button>
        )}
      </div>
    </>
  );
}

function Group({ title, help, children }: { title: string; help: string; children: ReactNode }) {
  return (
    <section className="grid gap-3">
      <div>
        <h3 className="font-medium">{title}</h3>
        <p className="text-small text-ink-soft">{help}</p>
      </div>
      {children}
    </section>
  );
}

/** A text field that saves on blur. Escape restores the saved text. */
function AutoSaveField({
  label,
  shown,
  declared,
  placeholder = declared,
  disabled,
  onKeep,
}: {
  label: string;
  /**
   * The saved text. A new value replaces the draft in the field.
   */
  shown: string;
  /**
   * The name given by the template itself. It serves as the placeholder, and a differing text is
   * marked "(overridden)". The hint field has none, so it brings its own placeholder and is never
   * marked.
   */
  declared?: string;
  placeholder?: string;
  disabled: boolean;
  /**
   * Receives the trimmed text, which may be empty, and is called only if that differs from the
   * saved text.
   */
  onKeep: (text: string) => void;
}) {
  // The draft. It is separate from `shown`, so typing doesn't start a save with each key.
  const [text, setText] = useState(shown);
  // Runs when the saved text changes, not on each render. After a failed save `shown` is still the
  // same, so a typed text stays in the field and leaving the field again retries it.
  useEffect(() => setText(shown), [shown]);
  const id = useId();
  // Trimmed for comparing and saving alone; the field keeps the spaces, or it would be impossible
  // to type a second word.
  const typed = text.trim();
  function keep() {
    // Just passing through a field, or adding spaces at its ends, must not queue a change and a
    // reload. This is also what makes leaving the field after Escape harmless.
    if (typed === shown.trim()) return;
    // An emptied field shows the default again, even if the default was shown before.
    if (!typed) setText(shown);
    // Delayed, so that the next field gets the focus first: saving disables the fields, and a disabled field can't be focused.
    setTimeout(() => onKeep(typed));
  }
  function press(event: KeyboardEvent<HTMLInputElement>) {
    // Saves by way of the blur handler. Calling `keep` here would save a first time, and the later
    // blur could send the same text again before the reload has updated `shown`.
    if (event.key === "Enter") event.currentTarget.blur();
    // The field keeps the focus. Its draft now equals the saved text, so leaving it sends nothing.
    if (event.key === "Escape") setText(shown);
  }
  return (
    <div className="grid min-w-40 flex-1 gap-1.5">
      <label htmlFor={id} className="font-medium">
        {label}
        {declared && typed && typed !== declared && <span className="font-normal text-ink-soft"> (overridden)</span>}
      </label>
      <TextInput
        id={id}
        value={text}
        placeholder={placeholder}
        disabled={disabled}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={press}
        onBlur={keep}
      />
    </div>
  );
}

/**
 * A choice is saved right away, without a draft. The button labels are made from the icon names by
 * turning each capital into a space and a small letter: "barChart" would read "bar chart".
 */
function IconChoice({ icon, onChoose }: { icon?: string; onChoose: (name: string) => void }) {
  // Controlled from here because the popover has to close when an icon is picked, not just on a
  // click outside.
  const [open, setOpen] = useState(false);
  return (
    <Popover
      label="Icon"
      open={open}
      onOpenChange={setOpen}
      trigger={
        <IconButton label="Choose icon" className="size-9 border-line-strong">
          <FormatIcon name={icon} />
        </IconButton>
      }
    >
      <div className="grid grid-cols-5 gap-1">
        {OUTPUT_FORMAT_ICON_NAMES.map((name) => (
          <IconButton
            key={name}
            label={name.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)}
            aria-pressed={name === icon}
            className={name === icon ? "bg-tint" : ""}
            onClick={() => {
              // Closes without waiting for the save. The button that opens the popover shows the
              // new icon once the reloaded settings arrive.
              setOpen(false);
              onChoose(name);
            }}
          >
            <FormatIcon name={name} />
          </IconButton>
        ))}
      </div>
    </Popover>
  );
}
