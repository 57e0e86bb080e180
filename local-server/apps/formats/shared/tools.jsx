/** An SVG icon, drawn as the outline of a path. */
export const Icon = ({ path }) => (
  <svg
    viewBox="0 0 24 24"
    width="18"
    height="18"
    fill="none"
    stroke="currentColor"
    strokeWidth="1.8"
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden="true"
  >
    <path d={path} />
  </svg>
);

/** A toolbar button. Clicks don't move the focus. */
export const Tool = ({ label, path, onPress, ...others }) => (
  <button
    type="button"
    title={label}
    aria-label={label}
    onMouseDown={(event) => event.preventDefault()}
    onClick={onPress}
    {...others}
  >
    <Icon path={path} />
  </button>
);

/** A button that opens a menu below it. The menu closes after a choice. */
export function Menu({ label, path, className = "", children }) {
  const close = (event) => {
    const menu = event.currentTarget;
    if (event.type === "keydown" ? event.key === "Escape" : event.target.closest("button")) menu.open = false;
    if (event.type === "blur" && !menu.contains(event.relatedTarget)) menu.open = false;
  };
  return (
    <details className="menu" onClick={close} onKeyDown={close} onBlur={close}>
      <summary title={label} aria-label={label}>
        <Icon path={path} />
      </summary>
      <div className={`choices ${className}`}>{children}</div>
    </details>
  );
}

/** A menu of colours. Each is a pair [name, value]. */
export const Colors = ({ label, path, colors, onChoose }) => (
  <Menu label={label} path={path} className="colors">
    {colors.map(([name, color]) => (
      <button
        key={name}
        type="button"
        title={name}
        aria-label={name}
        className={color ? "" : "none"}
        style={{ background: color }}
        onClick={() => onChoose(color)}
      />
    ))}
  </Menu>
);
