import { useNavigate, useRouter } from "@tanstack/react-router";
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { OPENROUTER_KEYS } from "../../../common/openrouter.ts";
import { PlanUsageButton } from "../../billing/plan-usage-button.tsx";
import { saveAgentMode } from "../../chat/agent-modes.ts";
import { ChatComposer } from "../../chat/composer.tsx";
import type { Outgoing } from "../../chat/composer-props.ts";
import { CopyProgress, useCopyProgress } from "../../chat/copy-progress.tsx";
import { FileInput } from "../../chat/file-chooser.tsx";
import { draftWithoutFormat } from "../../chat/message-draft.ts";
import { hasLocalBridge } from "../../engine/engine-client.ts";
import { getDesktopBridge, isDesktop } from "../../foundation/desktop.ts";
import type { AgentMode } from "../../foundation/limits.ts";
import { useServerConfig } from "../../foundation/server-config.tsx";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { useOutputFormats } from "../../foundation/use-output-formats.ts";
import { addToast, Button, focusOnArrival, MessageCircle, Notice, OutsideLink, Spinner, Tooltip } from "../../ui/index.ts";
import { useStudio } from "../studio-context.tsx";
import { StudioModelPicker } from "../top-bar.tsx";
import { TaskComposerTray } from "./composer-tray.tsx";
import type { StudioKind } from "./kinds.ts";
import { type NewTaskDraft, setRunsHere, useChoices, useNewTaskDraft } from "./new-task-draft.ts";
import { type StartStep, startInCloud, startOnThisComputer } from "./start-task.ts";
import {
  CLOUD,
  isAutomationPrompt,
  isCloudOnlyFormat,
  NEW_FOLDER,
  needsApkNote,
  rememberTaskPlace,
  type TaskPlace,
  thisComputer,
  thisComputerInside,
} from "./task-place.ts";
import { intakeUploadFolder } from "./upload-folder.ts";

/** Replaces the text in the message box whenever `nonce` changes. */
export type ComposerSeed = { text: string; nonce: number };
type Props = {
  /** Set on the page of a kind, such as "website". */
  kind?: StudioKind;
  /** Preselected output format, if there is no `kind`. */
  formatId?: string;
  /** Preselected project. */
  projectId?: string | null;
  /** Set if the task is a channel. Channels run in the cloud as this agent; null for the default agent. */
  channel?: { agentId: string | null };
  /** Shows the model menu in the message box. Set on pages without a top bar, which has this menu. */
  hasModelMenu?: boolean;
  seed?: ComposerSeed;
  /** A new array is attached to the message. */
  files?: readonly File[];
};

const CLOUD_ONLY_NOTE =
  "Slides, documents, sheets, diagrams and designs are made in the cloud, where they can be previewed and exported.";
const PROJECT_NOTE = "The tasks of a project run in the cloud.";
const DEFAULT_TASK_PLACEHOLDER = "Assign a task or type / for more";
/** The local coding engine has no slash commands. */
const LOCAL_TASK_PLACEHOLDER = "Assign a task";

/** Message box that starts a task in the cloud or on this computer, and then opens the task. */
export function StudioKindComposer(props: Props) {
  const { authenticatedApi } = useAuthenticatedApi();
  const task = useNewTaskDraft(authenticatedApi);
  return <HomeTaskComposer key={task.id} task={task} {...props} />;
}

function HomeTaskComposer({
  task,
  kind,
  formatId: givenFormatId,
  projectId: givenProjectId = null,
  channel,
  hasModelMenu,
  seed,
  files,
}: Props & { task: NewTaskDraft }) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { selectedModel, modelForMessage } = useStudio();
  const navigate = useNavigate();
  const { workspace } = task;
  const isHere = useIsMounted();

  const chosen = useChoices(task);
  useEffect(() => task.fit({ page: window.location.pathname }), [task]);
  // On a page for a kind of output, the person wants something built, so "chat" mode becomes "build".
  const [pageMode, setPageMode] = useState<AgentMode | null>(channel ? "agent" : kind && chosen.mode === "chat" ? "build" : null);
  const mode = pageMode ?? chosen.mode;
  function changeMode(next: AgentMode) {
    if (channel) return setPageMode(next);
    setPageMode(null);
    task.choose({ mode: next });
    if (!kind) saveAgentMode(next);
  }
  const [pageProjectId, setPageProjectId] = useState(givenProjectId);
  const projectId = channel ? null : (pageProjectId ?? chosen.projectId);
  function chooseProject(next: string | null) {
    setPageProjectId(null);
    task.choose({ projectId: next });
  }

  const formatId = kind?.formatId ?? givenFormatId;
  /** The text in the box counts, too: after a reload, it is restored without `seed`. */
  const isAutomationWritten = () => isAutomationPrompt(draftWithoutFormat(task.message).text);
  const automation = useSyncExternalStore(task.message.subscribe, isAutomationWritten) || isAutomationPrompt(seed?.text);
  useEffect(() => {
    if (automation) task.fit({ place: CLOUD });
  }, [automation, task]);
  // Tasks in a project always run in the cloud.
  const cloudOnly = channel !== undefined || automation || isCloudOnlyFormat(formatId) || givenProjectId !== null;
  const place = cloudOnly ? CLOUD : chosen.place;
  const setPlace = (next: TaskPlace) => task.fit({ place: next });
  const here = place.kind === "local";
  // Agent modes are available only for cloud tasks in the desktop application: in a browser, changes aren't accepted automatically, and a
  // chat's mode can't be changed.
  const hasModes = !here && isDesktop();
  useLayoutEffect(() => {
    setRunsHere(here);
    return () => setRunsHere(false);
  }, [here]);

  const format = useOutputFormats(api).find(({ blueprintId }) => blueprintId === formatId);

  const card = useRef<HTMLDivElement>(null);
  const textBox = () => card.current?.querySelector("textarea");
  const focusText = () => textBox()?.focus();
  const router = useRouter();
  // Navigating to the current page, or back to it before the next page has loaded, doesn't mount the message box again.
  useEffect(
    () =>
      router.subscribe("onResolved", ({ pathChanged, hrefChanged }) => {
        // Otherwise only a parameter of this page has changed.
        if (pathChanged || !hrefChanged) focusOnArrival(textBox());
      }),
    [router],
  );
  function choosePlace(next: TaskPlace) {
    if (next.kind === "local" && cloudOnly) return;
    task.choose({ place: next });
    rememberTaskPlace(next);
    // Return the focus to the message box if it contains text, so that typing can continue.
    if (task.message.get().draft.text.trim()) focusText();
  }
  function attach(chosen: readonly File[]) {
    // A task on this computer gets a copy of the whole folder.
    void task.message.tray.addFiles(here ? chosen : intakeUploadFolder(chosen).files);
    focusText();
  }
  useEffect(() => task.message.tray.sendTo(here ? task.toThisComputer : task.toCloud), [task, here]);
  useEffect(() => {
    if (files) attach(files);
  }, [files]);
  const fileChooser = useRef<HTMLInputElement>(null);
  const folderChooser = useRef<HTMLInputElement>(null);
  function attachFolder(chosen: readonly File[]) {
    const { name, files } = intakeUploadFolder(chosen);
    if (here || files.length) attach(chosen);
    else addToast({ title: `${name} has no files to attach`, variant: "error" });
  }

  const [step, setStep] = useState<StartStep>(null);
  const copying = useCopyProgress();
  /** Opens the new task, unless the person has left the page in the meantime. The sidebar lists the task in any case. */
  async function send(request: Outgoing) {
    if (here) {
      const id = await startOnThisComputer(request, {
        kind,
        dir: place.dir,
        onFolder: setPlace,
        onStep: setStep,
        copying: copying.start(),
      });
      task.meant = {};
      if (isHere.current) void navigate({ to: "/local/$id", params: { id } });
    } else {
      const { id, chat } = await startInCloud(request, {
        kind,
        task,
        mode: isDesktop() ? mode : null,
        projectId,
        agentId: channel?.agentId ?? null,
        modelForMessage,
      });
      task.meant = {};
      if (isHere.current) void navigate({ to: "/workspace/$id", params: { id }, search: { chat } });
    }
  }

  return (
    <div ref={card} className="contents">
      <AiOff />
      {needsApkNote(kind, place) && <ApkNote onUseThisComputer={() => choosePlace(NEW_FOLDER)} />}
      {!channel && (
        <div className="px-1.5 pb-2">
          <TaskComposerTray
            place={place}
            onPlaceChange={choosePlace}
            projectId={projectId}
            onProjectChange={chooseProject}
            onUploadFiles={() => fileChooser.current?.click()}
            onUploadFolder={() => folderChooser.current?.click()}
            cloudOnly={givenProjectId !== null ? PROJECT_NOTE : cloudOnly && CLOUD_ONLY_NOTE}
          />
        </div>
      )}
      <ChatComposer
        message={task.message}
        // The local coding engine has no slash commands, connections or agent modes, and uses its own model.
        plain={here}
        newChat
        placeholderText={
          kind?.placeholder ?? (channel ? "Start a new conversation…" : here ? LOCAL_TASK_PLACEHOLDER : DEFAULT_TASK_PLACEHOLDER)
        }
        modelId={selectedModel}
        getWorkspace={workspace.get}
        suggestPrompts={(text) => api.suggestPrompts(text)}
        seed={{ nonce: seed?.nonce ?? 0, text: seed?.text || undefined, format: here ? undefined : format }}
        onFormatChosen={({ output }) => {
          if (!here) return;
          setPlace(CLOUD);
          addToast({
            title: `${output.noun} is made in the cloud`,
            description: "This task now runs in the cloud, where it can be previewed and exported.",
            variant: "info",
          });
        }}
        onSend={send}
        footerStart={
          <>
            {hasModelMenu && <StudioModelPicker />}
            {hasModes && (
              <Tooltip label="Velmo accepts its own changes as it works, instead of waiting for you">
                <Button
                  size="small"
                  className="rounded-full aria-pressed:border-accent aria-pressed:bg-tint"
                  aria-pressed={mode === "agent"}
                  onClick={() => changeMode(mode === "agent" ? "build" : "agent")}
                >
                  Approve for me
                </Button>
              </Tooltip>
            )}
          </>
        }
        footerEnd={
          <>
            {hasModes && (
              <Tooltip label={mode === "chat" ? "Chat only: answers without building" : "Chat only"}>
                <Button
                  variant="quiet"
                  data-square={mode === "chat" ? undefined : ""}
                  className="aria-pressed:rounded-full"
                  aria-label="Chat only"
                  aria-pressed={mode === "chat"}
                  onClick={() => changeMode(mode === "chat" ? "build" : "chat")}
                >
                  <MessageCircle />
                  {mode === "chat" && "Chat only"}
                </Button>
              </Tooltip>
            )}
            <PlanUsageButton />
          </>
        }
      />
      {copying.text && <CopyProgress {...copying} className="-mb-6 justify-center" />}
      {step && !copying.text && (
        // Placed in the space below the box, so that the layout doesn't shift.
        <p role="status" className="-mb-6 flex h-6 items-center justify-center gap-2 text-small text-ink-soft">
          {step === "starting" && <Spinner />}
          {step === "starting"
            ? `Starting Velmo on ${thisComputerInside()}. The first task can take up to a minute.`
            : "Velmo has a question about this folder. Answer it to start the task."}
        </p>
      )}
      <FileInput inputRef={fileChooser} onFiles={attach} />
      <FileInput inputRef={folderChooser} folder onFiles={attachFolder} />
    </div>
  );
}

function useIsMounted() {
  const mounted = useRef(false);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
    };
  }, []);
  return mounted;
}

/** Notice that AI isn't configured, shown before the person writes a message. */
function AiOff() {
  const isOff = useServerConfig()?.needsAiKey;
  const open = getDesktopBridge()?.openTestMenu;
  if (!isOff) return null;
  return (
    <Notice
      tone="warn"
      className="mb-2.5"
      action={
        open && (
          <Button size="small" onClick={() => open()}>
            Open the Test menu
          </Button>
        )
      }
    >
      AI is off. Copy an <OutsideLink url={OPENROUTER_KEYS}>OpenRouter key</OutsideLink> and add it in the Test menu.
    </Notice>
  );
}

function ApkNote({ onUseThisComputer }: { onUseThisComputer: () => void }) {
  const needed = `An APK needs ${thisComputer()}. `;
  if (!hasLocalBridge()) {
    return (
      <Notice tone="warn" className="mb-2.5">
        {needed}Open this in the Velmo desktop app to get an installable Android app.
      </Notice>
    );
  }
  return (
    <Notice
      tone="warn"
      className="mb-2.5"
      action={
        <Button size="small" onClick={onUseThisComputer}>
          Use {thisComputer()}
        </Button>
      }
    >
      {needed}A cloud task makes a mobile web app, not an installable Android app.
    </Notice>
  );
}
