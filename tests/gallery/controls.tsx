/** Every control in every state, for work on the design: `/gallery` in the test flavour. */
import { type ReactNode, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { applySiteAccentColor, applyStoredThemeMode } from "../../app/web/foundation/look/theme.ts";
import {
  ArrowUpRight,
  Avatar,
  addToast,
  Button,
  Card,
  Checkbox,
  ConfirmDialog,
  ContextMenu,
  Copy,
  Count,
  Dialog,
  Disclosure,
  Ellipsis,
  EmptyState,
  Field,
  FolderPlus,
  Globe,
  IconButton,
  Kbd,
  keyLabel,
  Laptop,
  Menu,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuSeparator,
  MenuSub,
  Notice,
  Pager,
  PanelResizeHandle,
  Paperclip,
  PasswordInput,
  Pencil,
  Pill,
  Popover,
  Progress,
  RadioGroup,
  Row,
  ScrollArea,
  SearchInput,
  SectionLabel,
  SegmentedControl,
  Select,
  Settings,
  Skeleton,
  Spinner,
  SquarePen,
  Switch,
  Tab,
  TabList,
  TabPanel,
  Tabs,
  TextArea,
  TextInput,
  Trash2,
  UiProvider,
  VelmoMark,
  ViewToggle,
  Wordmark,
} from "../../app/web/ui/index.ts";
import { ExampleQuestions } from "./questions.tsx";
import "./gallery.css";

/**
 * Sections that share a row are stretched to the same height. content-start keeps the title and
 * the controls together at the top, where a shorter section would otherwise spread its rows over
 * the spare room.
 */
const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="grid content-start gap-3">
    <h2 className="text-small text-ink-faint">{title}</h2>
    {children}
  </section>
);
/**
 * Controls that don't fit beside each other go on to the next line, which matters because a column
 * of the gallery can be as narrow as 320 pixels.
 */
const Line = ({ children }: { children: ReactNode }) => <div className="flex flex-wrap items-center gap-2">{children}</div>;

/**
 * All state lives here and goes down as value and handler, and some of it feeds several controls
 * at once so that they can be compared in step. Controls without a state here, such as the text
 * fields and the first checkbox, start from their default and look after themselves. A control
 * added with a value of its own needs a handler as well, or it will not react when it is used.
 */
function Gallery() {
  // Only tells the Theme control which side is chosen. The look of the page hangs on the root
  // element, so change it through show() and not through setMode alone.
  const [mode, setMode] = useState<"light" | "dark">("light");
  // Shared by the view toggle under Buttons and the radio group under Choices. Pressing the grid
  // there also ticks “In the cloud” here, because that choice has the value grid. Both need to
  // keep the same two values.
  const [view, setView] = useState<"list" | "grid">("list");
  // null stands for nothing chosen yet, which is how the list is first shown. After that it is pro
  // or fast; old is in the list but disabled.
  const [model, setModel] = useState<string | null>(null);
  // The context menu and both menus under “Over the page” show the same items, so a choice made in
  // one of them is already marked when another is opened.
  const [sort, setSort] = useState("name");
  // Kept only so that the field shows what is typed. No list is filtered by it.
  const [search, setSearch] = useState("");
  // Counts from 1 to 26, the pageCount given below. Both pagers use it, so a step in the plain one
  // also moves the one with numbers.
  const [page, setPage] = useState(1);
  // In pixels. 200 is also what onReset goes back to; that call skips setListWidth, so the number
  // has to stay between 150 and 280 by itself.
  const [width, setWidth] = useState(200);
  // The handle reports where the pointer is in the window, while the width counts from the left
  // edge of the list. With that edge at 40 and the pointer at 260 the list becomes 220 wide.
  // Before the element exists, 0 is taken for the edge.
  const list = useRef<HTMLDivElement>(null);
  // Dragging and stepping both come through here, so the width stays a whole number from 150 to
  // 280: 90 becomes 150, 215.4 becomes 215 and 300 becomes 280. The same limits are given to the
  // handle as min and max, so change them in both places. A step counts from the width of the
  // current render: at 275, a step of 10 ends at 280.
  const setListWidth = (next: number) => setWidth(Math.round(Math.min(280, Math.max(150, next))));
  // One value for both dialogs, so they can't be open at the same time. The buttons are what opens
  // them; onOpenChange ignores its argument and sets none, whatever the dialog reports.
  const [dialog, setDialog] = useState<"none" | "plain" | "confirm">("none");
  // Starts on, so that the switch is first seen in that state. The fixed one beside it has no
  // state here, as it can't be changed.
  const [on, setOn] = useState(true);
  // The chosen side, the attribute and the colour scheme are set together; with one left out, the
  // control and the page would disagree. Nothing is stored here, so the choice lasts only until
  // the page is loaded again.
  const show = (next: "light" | "dark") => {
    setMode(next);
    // Set on the root element and not on the gallery, so that it also reaches whatever is drawn
    // outside of main, such as an open dialog.
    document.documentElement.dataset.mode = next;
    // Tells the browser itself which side to use for the parts it draws on its own, such as native
    // scrollbars and form fields.
    document.documentElement.style.colorScheme = next;
  };
  // Written once and put into three menus, so each of them shows the same kinds of entry: with an
  // icon, with a shortcut, with a menu of its own, disabled, as a choice and as a danger. Only the
  // sort choice has a handler; Rename, Copy link and Delete do nothing here. The shortcut is a
  // label and binds no key in this code.
  const items = (
    <>
      <MenuLabel>Bakery site</MenuLabel>
      <MenuItem icon={<Pencil />} shortcut="F2">
        Rename
      </MenuItem>
      <MenuItem icon={<Copy />}>Copy link</MenuItem>
      <MenuSub icon={<FolderPlus />} label="Move to project">
        <MenuItem>Spring launch</MenuItem>
        <MenuItem disabled>Archive</MenuItem>
      </MenuSub>
      <MenuSeparator />
      <MenuRadioGroup
        value={sort}
        onChange={setSort}
        options={[
          { value: "name", label: "By name" },
          { value: "date", label: "By date", description: "Newest first" },
        ]}
      />
      <MenuSeparator />
      <MenuItem icon={<Trash2 />} danger>
        Delete
      </MenuItem>
    </>
  );
  // As many columns of at least 320 pixels as fit stand side by side and share the rest of the
  // width; the header and the questions take a full row. The questions use min(100%, 460px), so
  // that on a narrow screen they shrink instead of running over the edge. Both dialogs stand
  // outside the scrolled area but inside UiProvider. Confirming the deletion deletes nothing: its
  // promise settles after 900 ms, which leaves time to see how the dialog waits.
  return (
    <UiProvider>
      <ScrollArea className="h-full">
        <main className="mx-auto grid max-w-6xl grid-cols-[repeat(auto-fit,minmax(320px,1fr))] gap-x-10 gap-y-9 p-8">
          <header className="col-span-full flex items-center gap-3.5">
            <VelmoMark />
            <Wordmark />
            <SegmentedControl
              label="Theme"
              className="ml-auto"
              value={mode}
              onChange={show}
              options={[
                { value: "light", label: "Light" },
                { value: "dark", label: "Dark" },
              ]}
            />
          </header>
          <Section title="Buttons">
            <Line>
              <Button variant="primary">Allow once</Button>
              <Button>Always allow</Button>
              <Button variant="quiet">Not now</Button>
              <Button variant="danger">Delete</Button>
            </Line>
            <Line>
              <Button variant="primary" disabled>
                Allow once
              </Button>
              <Button disabled>Always allow</Button>
              <Button variant="quiet" disabled>
                Not now
              </Button>
              <Button variant="primary" busy>
                Saving…
              </Button>
            </Line>
            <Line>
              <Button size="small">Small</Button>
              <Button size="large" variant="primary">
                Continue
              </Button>
              <Button asChild>
                <a href="#link">
                  Open the page <ArrowUpRight />
                </a>
              </Button>
            </Line>
            <Line>
              <IconButton label="Attach" shortcut="Mod+U">
                <Paperclip />
              </IconButton>
              <IconButton label="Delete" danger>
                <Trash2 />
              </IconButton>
              <IconButton label="New task" tone="primary">
                <SquarePen />
              </IconButton>
              <IconButton label="Settings" disabled>
                <Settings />
              </IconButton>
              <ViewToggle view={view} onChange={setView} />
            </Line>
          </Section>
          <Section title="Fields">
            <Field label="Username" hint="Letters, digits and dashes.">
              <TextInput placeholder="ada" />
            </Field>
            <SearchInput label="Search tasks" placeholder="Search tasks" value={search} onChange={setSearch} />
            <Field label="Password" error="At least 8 characters.">
              <PasswordInput defaultValue="short" />
            </Field>
            <Field label="Model">
              <Select
                value={model}
                onChange={setModel}
                options={[
                  { value: "pro", label: "Velmo Pro", description: "For long work" },
                  { value: "fast", label: "Velmo Fast" },
                  { value: "old", label: "Velmo One", disabled: true },
                ]}
              />
            </Field>
            <TextArea aria-label="Message" placeholder="Describe what you want to build or create" grows />
          </Section>
          <Section title="Choices">
            <Checkbox label="Remember this answer" description="For this folder only" defaultChecked />
            <Checkbox label="Not available" disabled />
            <Switch label="Run in the background" checked={on} onCheckedChange={setOn} />
            <Switch label="Off and fixed" disabled />
            <RadioGroup
              label="Where"
              value={view}
              onChange={setView}
              options={[
                { value: "list", label: "In a folder", description: "On this computer" },
                { value: "grid", label: "In the cloud" },
              ]}
            />
          </Section>
          <Section title="States">
            <Line>
              <Pill tone="live" busy>
                Running
              </Pill>
              <Pill tone="good">Done</Pill>
              <Pill tone="warn">Needs you</Pill>
              <Pill tone="bad">Failed</Pill>
              <Pill>Draft</Pill>
              <Pill tone="outline">New</Pill>
              <Count>3</Count>
              <Kbd>{keyLabel("Mod+K")}</Kbd>
              <Spinner label="Loading" />
            </Line>
            <Notice tone="warn" title="Connection lost" action={<Button size="small">Retry</Button>}>
              What you see may be old.
            </Notice>
            <Notice tone="bad">The server refused the file: it is larger than 20 MB.</Notice>
            <Notice>Files stay on this computer.</Notice>
            <Progress label="Upload" value={0.4} />
            <Skeleton className="h-4 w-2/3" />
            <Skeleton className="h-4 w-1/2" />
          </Section>
          <Section title="Rows">
            <div className="flex h-56 overflow-hidden rounded-card border border-line bg-sunken">
              <div ref={list} className="p-2" style={{ width }}>
                <Row icon={<SquarePen />} selected>
                  New task
                </Row>
                <Row icon={<Globe />} trailing={<Pill tone="outline">New</Pill>}>
                  Websites
                </Row>
                <SectionLabel>Tasks</SectionLabel>
                <ContextMenu items={items}>
                  <Row icon={<Laptop />}>Expense tracker for the studio</Row>
                </ContextMenu>
                <Row disabled icon={<Laptop />}>
                  Out of reach
                </Row>
              </div>
              <PanelResizeHandle
                label="Width of the list"
                value={width}
                min={150}
                max={280}
                onDrag={(pointerX) => setListWidth(pointerX - (list.current?.getBoundingClientRect().left ?? 0))}
                onStep={(step) => setListWidth(width + step)}
                onReset={() => setWidth(200)}
              />
              <div className="flex-1 bg-ground p-3 text-ink-soft">{width} px</div>
            </div>
            <Line>
              <Avatar name="Ada" />
              <Avatar name="Grace" size={40} background="linear-gradient(140deg, oklch(52% 0.16 210), oklch(38% 0.13 250))" />
            </Line>
          </Section>
          <Section title="Pages">
            <Pager page={page} pageCount={26} onPage={setPage} />
            <Pager page={page} pageCount={26} onPage={setPage} numbers />
          </Section>
          <Section title="Over the page">
            <Line>
              <Menu trigger={<Button>Menu</Button>}>{items}</Menu>
              <Menu
                align="end"
                trigger={
                  <IconButton label="More">
                    <Ellipsis />
                  </IconButton>
                }
              >
                {items}
              </Menu>
              <Popover label="Share" trigger={<Button>Popover</Button>}>
                <Field label="Invite">
                  <TextInput placeholder="Username" />
                </Field>
              </Popover>
              <Button onClick={() => setDialog("plain")}>Dialog</Button>
              <Button onClick={() => setDialog("confirm")}>Confirm</Button>
            </Line>
            <Line>
              {(["info", "success", "warning", "error"] as const).map((variant) => (
                <Button
                  key={variant}
                  size="small"
                  onClick={() =>
                    addToast({ title: `A toast: ${variant}`, description: "What happened, in one sentence.", variant })
                  }
                >
                  {variant}
                </Button>
              ))}
            </Line>
            <Tabs defaultValue="preview">
              <TabList aria-label="Panel">
                <Tab value="preview">Preview</Tab>
                <Tab value="files">Files</Tab>
                <Tab value="changes" count={3}>
                  Changes
                </Tab>
              </TabList>
              <TabPanel value="preview" className="pt-3 text-ink-soft">
                The page as it is now.
              </TabPanel>
            </Tabs>
          </Section>
          <Section title="Holding things">
            <Card asChild>
              <button type="button" className="p-4.5">
                <strong className="flex items-center gap-1.5 text-read">
                  Build <ArrowUpRight className="size-3.5" />
                </strong>
                <span className="text-ink-soft">Websites, apps, and games</span>
              </button>
            </Card>
            <Disclosure summary="Read 2 files, planned 4 steps">
              <p className="pl-5 text-ink-soft">App.tsx, package.json</p>
            </Disclosure>
          </Section>
          <section
            aria-label="Questions"
            className="col-span-full grid grid-cols-[repeat(auto-fit,minmax(min(100%,460px),1fr))] items-start gap-6"
          >
            <ExampleQuestions />
          </section>
          <EmptyState
            title="No websites yet"
            description="What you publish appears here, with its address."
            actionLabel="New website"
            onAction={() => addToast({ title: "Started", variant: "success" })}
          />
          <article className="prose">
            <h2>Text that is read</h2>
            <p>
              I’ll build it as <strong>one page</strong> that keeps its data <a href="#link">on this computer</a>. Run{" "}
              <code>npm run dev</code>.
            </p>
            <ul>
              <li>First the form</li>
              <li>Then the monthly total</li>
            </ul>
            <pre>
              <code>const total = expenses.reduce((sum, one) =&gt; sum + one.amount, 0);</code>
            </pre>
          </article>
        </main>
      </ScrollArea>
      <Dialog
        open={dialog === "plain"}
        onOpenChange={() => setDialog("none")}
        title="New project"
        description="A project keeps tasks and files together."
        footer={
          <>
            <Button onClick={() => setDialog("none")}>Cancel</Button>
            <Button variant="primary">Create</Button>
          </>
        }
      >
        <Field label="Name">
          <TextInput />
        </Field>
      </Dialog>
      <ConfirmDialog
        open={dialog === "confirm"}
        onOpenChange={() => setDialog("none")}
        title="Delete “Bakery site”?"
        description="Its 12 files go with it. This can’t be taken back."
        confirmLabel="Delete"
        danger
        onConfirm={() => new Promise((resolve) => setTimeout(resolve, 900))}
      />
    </UiProvider>
  );
}

// Both calls come before the first render, so that the controls are not drawn in one look and then
// changed to another.
applyStoredThemeMode();
applySiteAccentColor();
// The gallery is drawn without a session or a router of its own around it, so a control that
// counts on either has to bring it along. Without an element called root, createRoot throws and
// nothing is shown.
createRoot(document.getElementById("root")!).render(<Gallery />);
