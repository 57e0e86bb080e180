/*
 * Builds menus from templates, shows them as HTML pages and runs the chosen items. Roles supply
 * labels, shortcuts, actions and submenus that a template leaves out. A chosen item comes back
 * from the page as its index in the flattened menu, so the HTML and the code that reads the answer
 * must flatten it in the same order. Shortcuts take another path: loading this module replaces the
 * two functions of `menuKeys`, which then search the current application menu. Module state holds
 * that menu and the controller of the open menu page.
 */
import { app } from "./app.ts";
import { clicked } from "./context-menu-params.ts";
import { menuKeys, normalKeys } from "./keys.ts";
import { edit } from "./page-clipboards.ts";
import { escapeHtml, pageHtml } from "./pages.ts";
import { askOnPage } from "./prompt-page.ts";
import { webContents } from "./web-contents.ts";
import { BaseWindow, enterWindow } from "./window.ts";

export type MenuItemConstructorOptions = {
  label?: string;
  role?: string;
  type?: "normal" | "separator" | "submenu" | "checkbox" | "radio";
  accelerator?: string;
  enabled?: boolean;
  visible?: boolean;
  checked?: boolean;
  submenu?: MenuItemConstructorOptions[] | Menu;
  // biome-ignore lint/suspicious/noExplicitAny: the shipping host hands a keyboard event that nobody reads
  click?: (item: MenuItem, window: BaseWindow | undefined, event: any) => void;
};

/**
 * The keys are in lower case because items look up their role that way, so `selectAll` is found as
 * `selectall`. A role without `run`, such as `about`, does nothing unless the item has its own
 * `click`.
 */
const ROLES: Record<string, { label: string; accelerator?: string; run?: (window?: BaseWindow) => void }> = {
  quit: { label: "Quit", accelerator: "CmdOrCtrl+Q", run: () => app.quit() },
  close: { label: "Close Window", accelerator: "CmdOrCtrl+W", run: (window) => window?.close() },
  minimize: { label: "Minimize", run: (window) => window?.minimize() },
  zoom: { label: "Zoom", run: (window) => window?.maximize() },
  togglefullscreen: {
    label: "Toggle Full Screen",
    accelerator: "F11",
    run: (window) => window?.setFullScreen(!window.isFullScreen()),
  },
  about: { label: `About ${app.getName()}` },
  ...Object.fromEntries(
    ["undo", "redo", "cut", "copy", "paste", "selectAll", "delete"].map((name) => [
      name.toLowerCase(),
      {
        label: name === "selectAll" ? "Select All" : name[0]!.toUpperCase() + name.slice(1),
        // `edit` gets the name in its original spelling, not the lower-case key. Without a window
        // or a page in use, nothing happens, and failures are ignored.
        run: (window?: BaseWindow) =>
          void window
            ?.pageInUse()
            .then((page) => page && edit(page, name))
            .catch(() => {}),
      },
    ]),
  ),
};
/**
 * Roles that stand for a whole submenu. Their items are templates, which become menu items when
 * the parent item is built.
 */
const ROLE_MENUS: Record<string, { label: string; items: MenuItemConstructorOptions[] }> = {
  editmenu: {
    label: "Edit",
    items: ["undo", "redo", "-", "cut", "copy", "paste", "delete", "-", "selectAll"].map((role) =>
      role === "-" ? { type: "separator" } : { role },
    ),
  },
  windowmenu: { label: "Window", items: [{ role: "minimize" }, { role: "zoom" }, { role: "close" }] },
};

export class MenuItem {
  readonly label: string;
  readonly role?: string;
  readonly type: NonNullable<MenuItemConstructorOptions["type"]>;
  readonly accelerator?: string;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  readonly submenu?: Menu;
  readonly #click?: MenuItemConstructorOptions["click"];

  constructor(options: MenuItemConstructorOptions) {
    const role = options.role?.toLowerCase() ?? "";
    const standard = ROLES[role];
    const menu = ROLE_MENUS[role];
    // A submenu in the options takes the place of the role's own one.
    const items = options.submenu ?? menu?.items;
    this.role = options.role;
    this.label = options.label ?? standard?.label ?? menu?.label ?? options.role ?? "";
    // Builds nested templates recursively: `buildFromTemplate` calls this constructor for each
    // entry that isn't an item yet.
    this.submenu = items && (items instanceof Menu ? items : Menu.buildFromTemplate(items));
    this.type = options.type ?? (this.submenu ? "submenu" : "normal");
    this.accelerator = options.accelerator ?? standard?.accelerator;
    // Only an explicit `false` disables an item, so a missing value means enabled. The same holds
    // for `visible`.
    this.enabled = options.enabled !== false;
    this.visible = options.visible !== false;
    this.checked = options.checked ?? false;
    this.#click = options.click;
  }

  /**
   * Runs an item, whether it was chosen on the page or by its shortcut. `checked` changes first,
   * so that the handler sees the new value. A handler of the item replaces the action of its role.
   */
  click = () => {
    const window = BaseWindow.getFocusedWindow() ?? undefined;
    if (this.type === "checkbox") this.checked = !this.checked;
    if (this.type === "radio") this.checked = true;
    if (this.#click) return this.#click(this, window, {});
    ROLES[this.role?.toLowerCase() ?? ""]?.run?.(window);
  };
}

export class Menu {
  readonly items: MenuItem[];

  constructor(items: MenuItem[] = []) {
    this.items = items;
  }

  /** Opens the menu at the position of the current right click. */
  popup(_options?: object) {
    void openMenu(this, clicked.place);
  }

  static buildFromTemplate(template: (MenuItemConstructorOptions | MenuItem)[]): Menu {
    return new Menu(template.map((item) => (item instanceof MenuItem ? item : new MenuItem(item))));
  }
  static setApplicationMenu(menu: Menu | null) {
    applicationMenu = menu;
    // The shortcuts come from the application menu, so the existing pages are told after it has
    // been replaced.
    for (const contents of webContents.getAllWebContents()) contents.watchKeys();
  }
}

let applicationMenu: Menu | null = null;

/**
 * Lists a menu depth first, each item before its submenu. File with Open and Quit, followed by
 * Help, gives File 0, Open 1, Quit 2, Help 3. Hidden items and separators count too.
 */
function everyItem(menu: Menu): MenuItem[] {
  return menu.items.flatMap((item) => [item, ...(item.submenu ? everyItem(item.submenu) : [])]);
}

// Includes the shortcuts of disabled and hidden items. `menuTakes` therefore still takes those
// keys, but `press` runs nothing for them.
menuKeys.all = () => {
  const keys = applicationMenu
    ? everyItem(applicationMenu).flatMap((item) => (item.accelerator ? [normalKeys(item.accelerator)] : []))
    : [];
  return [...keys, "F10"];
};

menuKeys.press = (keys, home) => {
  enterWindow(home);
  // F10 is tested before the items, so an item with that shortcut can't be run by it.
  if (keys === "F10") return void openMenu(applicationMenu ?? new Menu());
  // Both sides must be in the form of `normalKeys`, such as "Ctrl+Shift+r". If two items share a
  // shortcut, the first one counts.
  const item =
    applicationMenu && everyItem(applicationMenu).find((item) => item.accelerator && normalKeys(item.accelerator) === keys);
  if (item?.enabled && item.visible) item.click();
};

let open: AbortController | null = null;
/** Shows a menu as a small page until an item is chosen. A second call closes the menu. */
async function openMenu(menu: Menu, place: typeof clicked.place = null) {
  // The second call just closes the open menu and doesn't show its own. The first call then resets
  // `open` in its `finally`.
  if (open) return open.abort();
  open = new AbortController();
  try {
    // A context menu is as high as its own rows: three visible items and a separator need 12 + 3 ×
    // 30 + 9 = 111 pixels.
    const area = place ? { ...place, width: 240, height: heightOf(menu) } : { width: 800, height: 440 };
    const form = await askOnPage(menuHtml(menu, place !== null), { ...area, passing: true, signal: open.signal });
    // `NaN` matches no item. Without it, a form with no choice would give `Number(null)`, which is
    // 0 and would pick the first item.
    const item = everyItem(menu)[Number(form?.get("item") ?? Number.NaN)];
    // Tested again because the item may have been disabled while the menu was shown.
    if (item?.enabled) item.click();
  } finally {
    // Also needed after an error; otherwise later calls would only abort and never show a menu.
    open = null;
  }
}

/** Returns the text for a keyboard shortcut: "Ctrl+Shift+R" for `CmdOrCtrl+Shift+R`. */
const keyLabel = (accelerator = "") => accelerator.replace(/\b(CmdOrCtrl|CommandOrControl|Control)\b/i, "Ctrl");

/** Height of the menu page in pixels. Must match its CSS. */
const heightOf = ({ items }: Menu) =>
  items.reduce((all, { visible, type }) => all + (!visible ? 0 : type === "separator" ? 9 : 30), 12);

/** Returns the HTML of a menu. The application menu shows its submenus side by side, a context menu is a single list. */
function menuHtml(menu: Menu, isForPlace: boolean): string {
  const items = everyItem(menu);
  const row = (item: MenuItem): string => {
    if (!item.visible) return "";
    if (item.type === "separator") return '<li role="separator"><hr>';
    // The parent of a submenu is a heading and not a button, so it can't be chosen itself.
    if (item.submenu) {
      const label = escapeHtml(item.label);
      return `<li role="none"><strong role="menuitem" aria-haspopup="true">${label}</strong><menu role="menu" aria-label="${label}">${item.submenu.items.map(row).join("")}</menu>`;
    }
    const role = { checkbox: "menuitemcheckbox", radio: "menuitemradio" }[item.type as string] ?? "menuitem";
    const checked = role === "menuitem" ? "" : ` aria-checked="${item.checked}"`;
    const name = escapeHtml(item.label);
    // The index refers to the whole flattened menu, not to the submenu, because `openMenu` looks
    // it up there.
    return `<li role="none"><button role="${role}"${checked} aria-label="${name}" name="item" value="${items.indexOf(item)}"${item.enabled ? "" : " disabled"}><span>${item.checked ? "✓ " : ""}${name}</span><kbd>${escapeHtml(keyLabel(item.accelerator))}</kbd></button>`;
  };
  return pageHtml(
    "Menu",
    `<main><form><menu ${isForPlace ? 'role="menu" aria-label="Menu"' : 'role="menubar" aria-label="Application menu"'}>${menu.items.map(row).join("")}</menu></form></main>`,
  );
}
