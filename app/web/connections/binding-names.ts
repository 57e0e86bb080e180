/** Reserved words of JavaScript. Binding names are used as identifiers in the code of agents and apps. */

const RESERVED_BINDING_NAMES = new Set(
  `break case catch class const continue debugger default delete do else enum export extends false finally for function if import in
  instanceof new null return super switch this throw true try typeof var void while with await implements interface let package
  private protected public static yield`.split(/\s+/),
);

/** Returns the error message for a name, or null. */
function bindingNameProblem(name: string): string | null {
  const says = (reason: string) => `Invalid binding name "${name}": ${reason}`;
  if (!/^[A-Za-z_]\w*$/.test(name)) {
    return says("binding names must be JavaScript identifiers (letters, digits, and '_', not starting with a digit).");
  }
  if (RESERVED_BINDING_NAMES.has(name)) return says("this is a reserved word in JavaScript.");
  if (name === "prototype" || name in Object.prototype) return says("this name collides with a built-in object property.");
  return null;
}

/** Returns the error message for a list of names, or null. */
export function bindingsProblem(names: readonly string[]): string | null {
  for (const [index, name] of names.entries()) {
    const problem = bindingNameProblem(name);
    if (problem) return problem;
    if (names.indexOf(name) < index) return `Two bindings are both named "${name}".`;
  }
  return null;
}
