/** Maps the refs that the agent has read, such as `ref_12`, to elements. Each ref belongs to one document. */
import type { AgentTabs } from "../side-browser.ts";
import type { Refs, SeenElement } from "./accessibility-outline.ts";

type Page = { url: string; visit: number; refs: Refs };

export function createElementRefs() {
  const pages = new Map<string, Page>();
  /** Number of the next ref. Refs are unique across all tabs. */
  let refCounter = 1;

  const pageNow = (tabs: AgentTabs, id: string) => ({ url: tabs.state(id)?.url ?? "", visit: tabs.inspect(id)?.visit ?? -1 });

  return {
    next: () => refCounter,
    /** Stores the refs of a read. Refs of earlier reads of the same document stay valid. */
    keep<Read extends { refs: Refs; next: number }>(tabs: AgentTabs, id: string, read: Read): Read {
      refCounter = read.next;
      const now = pageNow(tabs, id);
      const known = pages.get(id);
      const isSame = known?.url === now.url && known.visit === now.visit;
      pages.set(id, { ...now, refs: new Map([...(isSame ? known.refs : []), ...read.refs]) });
      return read;
    },
    /** Returns the element of a ref. Throws an error that the agent can read if the ref is unknown or outdated. */
    get(tabs: AgentTabs, id: string, ref: unknown): SeenElement {
      const known = pages.get(id);
      if (!known) throw new Error("Read the page first (read_page or find): an element is named by its ref.");
      const element = typeof ref === "string" ? known.refs.get(ref) : undefined;
      if (!element) {
        throw new Error(
          `${JSON.stringify(ref) ?? "Nothing"} is not an element from the last read of this tab. Call read_page or find again and use a ref from that.`,
        );
      }
      const now = pageNow(tabs, id);
      if (known.url !== now.url || known.visit !== now.visit) {
        throw new Error("The page has changed since you read it. Call read_page or find again for fresh refs.");
      }
      return element;
    },
    forget: (id: string) => void pages.delete(id),
  };
}
