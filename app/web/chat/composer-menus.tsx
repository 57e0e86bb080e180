import { useNavigate } from "@tanstack/react-router";
import { useRef } from "react";
import type { OutputFormat } from "../../../server-api/index.ts";
import type { AgentMode } from "../foundation/limits.ts";
import { outputFormatIcon } from "../foundation/output-format-icons.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { outputFormatStart, useOutputFormats } from "../foundation/use-output-formats.ts";
import {
  Button,
  ChevronDown,
  Eye,
  EyeOff,
  FileUp,
  FolderUp,
  IconButton,
  Menu,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuSeparator,
  Plus,
} from "../ui/index.ts";
import { AGENT_MODE_CHOICES } from "./agent-modes.ts";
import type { ComposerProps } from "./composer-props.ts";

/** Menu for the agent mode. */
export function AgentModeMenu({ mode, onChange }: { mode: AgentMode; onChange: (mode: AgentMode) => void }) {
  const { label } = AGENT_MODE_CHOICES.find(({ value }) => value === mode) ?? AGENT_MODE_CHOICES[1];
  return (
    <Menu
      trigger={
        <Button variant="quiet" className="px-2.5" aria-label={`Mode: ${label}`}>
          {label}
          <ChevronDown className="size-3.5" />
        </Button>
      }
    >
      <MenuRadioGroup value={mode} options={AGENT_MODE_CHOICES} onChange={onChange} />
    </Menu>
  );
}

/** Menu section with the output formats that a message can request. */
export function StartWithFormatsMenu({ onSelect }: { onSelect: (format: OutputFormat) => void }) {
  const formats = useOutputFormats(useMaybeAuthenticatedApi()?.authenticatedApi);
  const navigate = useNavigate();
  if (!formats.length) return null;
  return (
    <>
      <MenuLabel>Start with</MenuLabel>
      {formats.map((format) => {
        const Icon = outputFormatIcon(format.output.icon);
        return (
          <MenuItem
            key={format.blueprintId}
            icon={<Icon />}
            // Formats that need a setup are created on the template's page.
            onSelect={() => (format.requiresSetup ? void navigate(outputFormatStart(format)) : onSelect(format))}
          >
            {format.output.noun}
          </MenuItem>
        );
      })}
      <MenuSeparator />
    </>
  );
}

type OptionsProps = {
  disabled: boolean;
  thinking: ComposerProps["thinking"];
  usage: ComposerProps["usage"];
  onChooseFormat: (format: OutputFormat) => void;
  onChooseFiles: () => void;
  onChooseFolder: () => void;
};

/** Menu for attachments and formats, and for display options of the chat. */
export function ChatOptionsMenu({ disabled, thinking, usage, ...props }: OptionsProps) {
  // After choosing a format, the focus stays in the text box instead of returning to the menu button.
  const goesOn = useRef(false);
  return (
    <Menu
      trigger={
        <IconButton label="Open chat options" disabled={disabled}>
          <Plus />
        </IconButton>
      }
      onCloseAutoFocus={(event) => {
        if (goesOn.current) event.preventDefault();
        goesOn.current = false;
      }}
    >
      <StartWithFormatsMenu
        onSelect={(format) => {
          goesOn.current = true;
          props.onChooseFormat(format);
        }}
      />
      {thinking && (
        <MenuItem icon={thinking.shown ? <EyeOff /> : <Eye />} onSelect={thinking.toggle}>
          {thinking.shown ? "Collapse thinking" : "Expand thinking"}
        </MenuItem>
      )}
      {usage && (
        <MenuItem icon={usage.shown ? <EyeOff /> : <Eye />} onSelect={usage.toggle}>
          {usage.shown ? "Hide usage" : "Show usage"}
        </MenuItem>
      )}
      <MenuItem icon={<FileUp />} shortcut="Mod+U" onSelect={props.onChooseFiles}>
        Add files & photos
      </MenuItem>
      <MenuItem icon={<FolderUp />} onSelect={props.onChooseFolder}>
        Add folders
      </MenuItem>
    </Menu>
  );
}
