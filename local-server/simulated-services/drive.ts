/*
 * Simulates an outside document service on one SQL table. The first part of a URL picks the side:
 * under `folders` an agent can list, read and create documents, otherwise it can read one document
 * or replace its text. The abilities reach documents through `all`, which fills an empty drive,
 * and mostly through `find`, which refuses unknown ones. A write goes to the table first and is
 * then announced by `tell`, whose event can judge which URLs it concerns.
 */
import { pluralize } from "../../app/common/pluralize.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import { type Ability, type Happening, type OutsideEvent, type OutsideService, type Place, partsOf, text } from "./service.ts";

type Row = { slug: string; folder: string; title: string; text: string };

/**
 * The rows that a new drive starts with. Their slugs must differ even between folders, because the
 * primary key consists of the connection and the slug alone.
 */
const FIRST: Row[] = [
  {
    slug: "spring-launch-plan",
    folder: "plans",
    title: "Spring launch plan",
    text: "# Spring launch\n\n- 2 March: the new shop window\n- 9 March: tasting with regulars\n- 16 March: opening on Saturdays\n\nOpen: who takes the pictures?",
  },
  {
    slug: "market-stall-checklist",
    folder: "plans",
    title: "Market stall checklist",
    text: "- Table, cloth, two crates\n- Price board\n- Change for 200\n- Bags and napkins",
  },
  {
    slug: "sourdough-loaf",
    folder: "recipes",
    title: "Sourdough loaf",
    text: "900 g flour, 630 g water, 180 g starter, 18 g salt. Fold four times, rest overnight, bake at 240 °C for 45 minutes.",
  },
  {
    slug: "cardamom-buns",
    folder: "recipes",
    title: "Cardamom buns",
    text: "500 g flour, 250 ml milk, 80 g butter, 75 g sugar, 2 tsp cardamom, 25 g yeast. Makes sixteen.",
  },
  {
    slug: "letter-to-suppliers",
    folder: "letters",
    title: "Letter to suppliers",
    text: "Dear all,\n\nfrom April we order on Tuesdays. Please send your lists by Monday noon.\n\nHarbour Bakery",
  },
];
const HOST = "https://drive.example";
/**
 * Counted in UTF-16 code units, as `slice` does. Both writing abilities cut a longer text to this
 * length instead of refusing it.
 */
const MAX_TEXT = 200_000;

/** A simulated drive with a few documents for each connected account. */
export function createDrive(store: Store, happened: (event: Happening) => void): OutsideService {
  store.define(`create table if not exists drive_documents (
    connection_id text not null references connections(id) on delete cascade,
    slug text not null,
    folder text not null,
    title text not null,
    text text not null,
    primary key (connection_id, slug)
  )`);
  function add(connectionId: string, { slug, folder, title, text }: Row) {
    store.insert("drive_documents", { connection_id: connectionId, slug, folder, title, text });
  }
  // Fills the drive at its first use, so the other functions read through this one instead of
  // querying the table. `create` also depends on that: if it added its row before calling this,
  // the table would no longer be empty and the starting documents would never be added.
  function all(connectionId: string): Row[] {
    const rows = store.all<Row>("select * from drive_documents where connection_id = ? order by folder, title", connectionId);
    if (rows.length) return rows;
    store.together(() => {
      for (const row of FIRST) add(connectionId, row);
    });
    return FIRST;
  }
  // Without `folder`, a document matches wherever it is in the drive. With it, the folder must
  // match too: `cardamom-buns` is found with `recipes`, but with `plans` it counts as missing.
  function find(connectionId: string, slug: string | undefined, folder?: string): Row {
    const row = all(connectionId).find((item) => item.slug === slug && (!folder || item.folder === folder));
    if (row) return row;
    throw new PublicError("There is no such document in this drive.");
  }

  /** Emits an event for the document and for its folder. */
  function tell({ connectionId, caller }: Place, event: "changed" | "added", { slug, folder, title, text }: Row) {
    happened({
      vendorId: "sample-drive",
      connectionId,
      event,
      author: caller.author,
      // A new text of `cardamom-buns` concerns a URL with the parts `folders` and `recipes`, and
      // one with `documents` and `cardamom-buns`, but not the folder `plans`.
      concerns(url) {
        const [kind, name] = partsOf(url);
        return name === (kind === "folders" ? folder : slug);
      },
      data: { document: slug, title, text },
    });
  }

  const documentEvents: Record<string, OutsideEvent> = {
    changed: {
      description: "The document got another text. The method gets { document, title, text }.",
      title: () => "When the document changes",
    },
  };
  const folderEvents: Record<string, OutsideEvent> = {
    changed: {
      description: "A document in the folder got another text. The method gets { document, title, text }.",
      title: () => "When a document there changes",
    },
    added: {
      description: "There is a new document in the folder. The method gets { document, title, text }.",
      title: () => "When a document is added",
    },
  };

  const whole: Record<string, Ability> = {
    read: {
      reads: true,
      description: "Gives the document’s title and text.",
      parameters: {},
      run({ connectionId, url }) {
        const { title, text } = find(connectionId, partsOf(url)[1]);
        return { title, text };
      },
    },
    replaceText: {
      description: "Gives the document a new text.",
      parameters: { text: text("The whole text.") },
      required: ["text"],
      kind: "Replace the document’s text",
      changes: ({ text }) => ({ title: "Replace the document’s text", description: String(text) }),
      run(place, { text }) {
        const { connectionId, url } = place;
        const document = find(connectionId, partsOf(url)[1]);
        const next = String(text).slice(0, MAX_TEXT);
        store.run("update drive_documents set text = ? where connection_id = ? and slug = ?", next, connectionId, document.slug);
        // `document` was read before the update and still has the old text, so `next` must replace
        // it here. Listeners thus get the text as it was stored, after the cut.
        tell(place, "changed", { ...document, text: next });
        return "The document has its new text.";
      },
    },
  };
  const folder: Record<string, Ability> = {
    list: {
      reads: true,
      description: "Names the documents in this folder.",
      parameters: {},
      run({ connectionId, url }) {
        const inside = all(connectionId).filter((row) => row.folder === partsOf(url)[1]);
        return inside.map(({ slug, title }) => ({ document: slug, title }));
      },
    },
    read: {
      reads: true,
      description: "Gives a document of this folder.",
      parameters: { document: text("As `list` names it.") },
      required: ["document"],
      run({ connectionId, url }, { document }) {
        // The folder comes from the URL and only the document's name from the input, so naming a
        // document of another folder ends in the error of `find`.
        const { title, text } = find(connectionId, String(document), partsOf(url)[1]);
        return { title, text };
      },
    },
    create: {
      description: "Puts a new document into this folder.",
      parameters: { title: text("Its title."), text: text("Its text.") },
      required: ["title", "text"],
      kind: "Create a document",
      changes: ({ title, text }) => ({ title: `Create “${String(title)}”`, description: String(text) }),
      run(place, { title, text }) {
        const { connectionId, url } = place;
        const name = String(title).trim().slice(0, 200) || "Untitled";
        // Each run of characters other than letters and digits becomes one hyphen, and a hyphen at
        // either end goes: “Plum jam, 2nd try!” gives `plum-jam-2nd-try`. Letters of other scripts
        // stay. A title such as “!!!” leaves nothing and gets `document`.
        const stem =
          name
            .toLowerCase()
            .replace(/[^\p{L}\p{N}]+/gu, "-")
            .replace(/^-|-$/g, "") || "document";
        // Slugs of the whole drive count, not only those of this folder, since a repeated one
        // would break the primary key. Another “Sourdough loaf” becomes `sourdough-loaf-2`, the
        // one after it `sourdough-loaf-3`.
        const taken = new Set(all(connectionId).map(({ slug }) => slug));
        let slug = stem;
        for (let count = 2; taken.has(slug); count++) slug = `${stem}-${count}`;
        const document = { slug, folder: partsOf(url)[1]!, title: name, text: String(text).slice(0, MAX_TEXT) };
        add(connectionId, document);
        tell(place, "added", document);
        return { document: slug, title: name };
      },
    },
  };

  return {
    abilities: (url) => (partsOf(url)[0] === "folders" ? folder : whole),
    events: (url) => (partsOf(url)[0] === "folders" ? folderEvents : documentEvents),
    choices(connectionId, urlPattern) {
      const rows = all(connectionId);
      if (!urlPattern.includes("/folders/")) {
        return rows.map(({ slug, title, folder }) => ({
          url: `${HOST}/documents/${encodeURIComponent(slug)}`,
          title,
          note: folder,
        }));
      }
      // Folders have no table of their own: they are the distinct values in the documents' rows,
      // so a folder without documents can't be offered. In a new drive this gives three, and the
      // note for `plans` counts 2 documents.
      return [...new Set(rows.map(({ folder }) => folder))].map((name) => {
        return {
          url: `${HOST}/folders/${encodeURIComponent(name)}`,
          title: name,
          note: pluralize(rows.filter((row) => row.folder === name).length, "document"),
        };
      });
    },
    holds(connectionId, url) {
      const [kind, name] = partsOf(url);
      return all(connectionId).some(({ slug, folder }) => name === (kind === "folders" ? folder : slug));
    },
    titleOf(connectionId, url) {
      const [kind, name] = partsOf(url);
      // Only documents have a title of their own. A folder's URL gives undefined, as does a
      // document that isn't there.
      return kind === "documents" ? all(connectionId).find(({ slug }) => slug === name)?.title : undefined;
    },
  };
}
