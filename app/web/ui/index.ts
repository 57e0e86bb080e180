/** The design system. `docs/ui.md` describes when to use which control. */
export { agentGradient, nameHue } from "./agent-colors.ts";
export { Visible } from "./approval-details.tsx";
export { Avatar } from "./avatar.tsx";
export { VelmoMark, Wordmark } from "./brand.tsx";
export { Button, type ButtonProps, IconButton, type IconButtonProps, OutsideLink, TextButton } from "./button.tsx";
export { Checkbox, RadioGroup, SegmentedControl, Switch, ViewToggle } from "./choices.tsx";
export { Card, Disclosure, EmptyState, Row, ScrollArea, SectionLabel } from "./containers.tsx";
export { ConfirmDialog, Dialog } from "./dialog.tsx";
export { Drawer } from "./drawer.tsx";
export { Field, PasswordInput, SearchInput, SingleFileInput, TextArea, TextInput } from "./field.tsx";
export { focusIfLost, focusNext, focusOnArrival, returnFocus } from "./focus-restoration.ts";
export * from "./icons.ts";
export { isApple, keyLabel } from "./keys.ts";
export { LongList } from "./long-list.tsx";
export {
  ContextMenu,
  Menu,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuSeparator,
  MenuSub,
} from "./menu.tsx";
export { Pager } from "./pager.tsx";
export { PanelResizeHandle } from "./panel-resize-handle.tsx";
export { Popover } from "./popover.tsx";
export { UiProvider } from "./provider.tsx";
export { QuestionCard } from "./question-card.tsx";
export { announce } from "./screen-reader.ts";
export { Select } from "./select.tsx";
export { Count, Kbd, Notice, Pill, Progress, Skeleton, Spinner, type Tone } from "./status.tsx";
export { Tab, TabList, TabListRole, TabPanel, Tabs } from "./tabs.tsx";
export { addToast, type Toast } from "./toasts.tsx";
export { Tooltip } from "./tooltip.tsx";
export { useImageSource } from "./use-image-source.ts";
