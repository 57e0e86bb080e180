/*
 * Renders a controlled menu: the parent owns the selected place, and choices go back through
 * `onPlaceChange`. The only state kept here is the list of recent folders, which is loaded again
 * whenever the menu opens. The place is reduced to one string that the separate radio groups
 * share, so that a selection in one clears the mark in the others. `cloudOnly` replaces the local
 * choices with its explanation, and the upload items appear only while the cloud is selected.
 */
import { useState } from "react";
import type { RecentFolder } from "../../../bridge/records.ts";
import { getLocalBridge } from "../../engine/engine-client.ts";
import { baseName } from "../../engine/paths.ts";
import {
  Cloud,
  FileUp,
  Folder,
  FolderOpen,
  FolderPlus,
  FolderUp,
  Laptop,
  Menu,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuSeparator,
  returnFocus,
} from "../../ui/index.ts";
import { CLOUD, NEW_FOLDER, type TaskPlace, thisComputer } from "./task-place.ts";
import { TrayChip } from "./tray-chip.tsx";

/**
 * Applied after missing folders are filtered out: of eight recent folders with three missing, five
 * are shown.
 */
const SHOWN_FOLDERS = 6;
const NEW_FOLDER_HINT = "A new folder is made for this task when you send it";
// Menu values that can't be confused with an absolute folder path.
const IN_CLOUD = "cloud";
/**
 * Stands for a local place without a `dir`.
 */
const IN_NEW_FOLDER = "new";

export type PlaceProps = {
  place: TaskPlace;
  onPlaceChange: (place: TaskPlace) => void;
  /**
   * Both upload callbacks are offered only while the place is the cloud.
   */
  onUploadFiles: () => void;
  onUploadFolder: () => void;
  /** Why the task can't run on this computer; false if it can. */
  cloudOnly: string | false;
};

/** Menu that selects where the task runs: in the cloud, in a new folder on this computer, or in an existing folder. */
export function TaskPlaceMenu({ place, onPlaceChange, onUploadFiles, onUploadFolder, cloudOnly }: PlaceProps) {
  // Can be undefined. The optional calls below then do nothing, and "New folder" isn't offered.
  const bridge = getLocalBridge();
  const [folders, setFolders] = useState<RecentFolder[]>([]);
  const here = place.kind === "local";
  // A local place gives its folder path, or "new" without one; any other place gives "cloud". A
  // chosen folder outside the loaded list matches no option, so only the trigger shows it.
  const value = here ? (place.dir ?? IN_NEW_FOLDER) : IN_CLOUD;
  const label = !here ? "Cloud" : place.dir ? baseName(place.dir) : `${thisComputer()} · New folder`;

  // Loading on open rather than once picks up folders that were moved or deleted in the meantime.
  // Until the first answer arrives, the list is empty and its section stays hidden.
  function load() {
    bridge?.folders().then(
      ({ recent }) => setFolders(recent.filter(({ exists }) => exists).slice(0, SHOWN_FOLDERS)),
      // Keep the previous list.
      () => {},
    );
  }
  // If the picker returns no folder, the current place stays. Errors are caught here because the
  // menu item doesn't wait for the promise, so a rejection would go unhandled.
  async function chooseFolder() {
    try {
      const dir = await bridge?.pickFolder();
      if (dir) onPlaceChange({ kind: "local", dir });
    } catch (error) {
      console.error("Could not open the folder picker:", error);
    }
  }
  // The visible text may be cut off, so the tooltip carries the longer information: the path of a
  // folder, or the hint for a new one.
  const titled = (title: string, text: string) => (
    <span title={title} className="block truncate">
      {text}
    </span>
  );

  return (
    <Menu
      side="top"
      onOpenChange={(open) => open && load()}
      onCloseAutoFocus={returnFocus}
      className="w-70"
      trigger={
        <TrayChip
          icon={here ? <Laptop /> : <Cloud />}
          label={label}
          active={here}
          tooltip={here ? (place.dir ?? NEW_FOLDER_HINT) : undefined}
        />
      }
    >
      <MenuRadioGroup
        value={value}
        options={[{ value: IN_CLOUD, icon: <Cloud />, label: "Cloud" }]}
        onChange={() => onPlaceChange(CLOUD)}
      />
      <MenuSeparator />
      <MenuLabel>{thisComputer()}</MenuLabel>
      {cloudOnly ? (
        <p className="px-2.5 pb-1.5 text-small text-ink-soft">{cloudOnly}</p>
      ) : (
        <>
          {bridge?.newTaskFolder && (
            <MenuRadioGroup
              value={value}
              options={[{ value: IN_NEW_FOLDER, icon: <FolderPlus />, label: titled(NEW_FOLDER_HINT, "New folder") }]}
              onChange={() => onPlaceChange(NEW_FOLDER)}
            />
          )}
          {folders.length > 0 && (
            <>
              <MenuLabel>Use an existing folder</MenuLabel>
              <MenuRadioGroup
                value={value}
                options={folders.map(({ dir, name }) => ({
                  value: dir,
                  icon: <Folder />,
                  label: titled(dir, name),
                  // Show the full path if several folders have the same name.
                  description: folders.some((other) => other.name === name && other.dir !== dir) && (
                    <span className="[overflow-wrap:anywhere]">{dir}</span>
                  ),
                }))}
                onChange={(dir) => onPlaceChange({ kind: "local", dir })}
              />
            </>
          )}
          <MenuItem icon={<FolderOpen />} onSelect={() => void chooseFolder()}>
            Choose a folder…
          </MenuItem>
        </>
      )}
      {!here && (
        <>
          <MenuSeparator />
          <MenuLabel>Bring files to the cloud</MenuLabel>
          <MenuItem icon={<FileUp />} onSelect={onUploadFiles}>
            Upload files…
          </MenuItem>
          <MenuItem icon={<FolderUp />} onSelect={onUploadFolder}>
            Upload a folder…
          </MenuItem>
        </>
      )}
    </Menu>
  );
}
