/** Static analysis of an Electron app's main process: which pages its windows load. The code isn't executed. */
import { posix } from "node:path";
import { parser } from "@lezer/javascript";

type Node = ReturnType<typeof parser.parse>["topNode"];

/** Placeholder for parts that are only known at run time. */
const UNKNOWN = "…";
/** Matches `join` and `resolve` of the path module, under any import name: "path.join", "join", "node_path.resolve". */
const JOINS = /^(?:[\w$]+\.)?(?:join|resolve)$/;

/** URL or page file that a window loads. Null if it's only known at run time. */
export type Loaded = { address: string | null } | { page: string | null };

export type MainProcess = {
  /** Source code without comments. */
  code: string;
  loaded: Loaded[];
};

/**
 * Parses a main process file. All paths use forward slashes. `mainDir` is the folder of the file, `appDir` the folder of `package.json`.
 */
export function readMainProcess(source: string, { appDir, mainDir }: { appDir: string; mainDir: string }): MainProcess {
  const sourceText = ({ from, to }: Node) => source.slice(from, to);
  const names = new Map<string, Node | null>();
  const calls: { method: string; argument: Node }[] = [];
  let code = "";
  let read = 0;
  parser.parse(source).iterate({
    enter({ name, node }) {
      if (name === "LineComment" || name === "BlockComment") {
        code += source.slice(read, node.from);
        read = node.to;
      } else if (name === "VariableDefinition") {
        // Only constants that are defined once have a known value.
        const isConstant =
          node.prevSibling?.name === "const" && node.nextSibling?.name === "Equals" && !names.has(sourceText(node));
        names.set(sourceText(node), isConstant ? node.nextSibling!.nextSibling : null);
      } else if (name === "CallExpression") {
        const method = /\.(loadURL|loadFile)$/.exec(sourceText(node.firstChild!))?.[1];
        const argument = node.getChild("ArgList")?.firstChild?.nextSibling;
        if (method && argument) calls.push({ method, argument });
      }
    },
  });
  code += source.slice(read);

  const singleValue = (node: Node) => {
    const values = possibleValues(node);
    return values.length === 1 ? values[0]! : UNKNOWN;
  };

  /** Evaluates a condition for the packaged app. Null if it's only known at run time. */
  function conditionValue(node: Node): boolean | null {
    const parts = childrenOf(node);
    if (node.name === "MemberExpression") return /(?:^|\.)app\.isPackaged$/.test(sourceText(node)) || null;
    if (node.name === "ParenthesizedExpression") return conditionValue(parts[1]!);
    if (node.name === "UnaryExpression" && sourceText(parts[0]!) === "!") {
      const truth = conditionValue(parts[1]!);
      return truth === null ? null : !truth;
    }
    if (node.name === "BinaryExpression" && sourceText(parts[1]!) === "&&") {
      return [parts[0]!, parts[2]!].some((part) => conditionValue(part) === false) ? false : null;
    }
    const value = node.name === "VariableName" ? names.get(sourceText(node)) : null;
    return value && value.to < node.from ? conditionValue(value) : null;
  }

  /** Whether the code is in a branch that runs only during development. */
  function isDevelopmentOnly(node: Node): boolean {
    const { parent } = node;
    if (!parent) return false;
    const isIf = parent.name === "IfStatement";
    if (isIf || parent.name === "ConditionalExpression") {
      const parts = childrenOf(parent);
      const truth = conditionValue(parts[isIf ? 1 : 0]!);
      if (truth !== null && parts[truth ? 4 : 2]?.from === node.from) return true;
    }
    return isDevelopmentOnly(parent);
  }

  /** Returns all values that the expression can have in the packaged app. */
  function possibleValues(node: Node): string[] {
    const parts = childrenOf(node);
    switch (node.name) {
      case "String":
        return [unquoted(sourceText(node))];
      case "ParenthesizedExpression":
        return possibleValues(parts[1]!);
      case "VariableName": {
        const name = sourceText(node);
        // ES modules define `__dirname` themselves, from `import.meta.url`.
        if (name === "__dirname") return [mainDir];
        const value = names.get(name);
        // Only earlier definitions, to prevent infinite recursion.
        return value && value.to < node.from ? possibleValues(value) : [UNKNOWN];
      }
      case "MemberExpression":
        return [sourceText(node) === "import.meta.dirname" ? mainDir : UNKNOWN];
      case "CallExpression": {
        const called = sourceText(parts[0]!);
        if (called === "app.getAppPath") return [appDir];
        if (!JOINS.test(called)) return [UNKNOWN];
        const given = childrenOf(parts[1]!).filter(({ name }) => !["(", ",", ")"].includes(name));
        return [posix.join(...given.map(singleValue))];
      }
      case "TemplateString":
        return [fromTemplate(node, parts)];
      case "ConditionalExpression":
        return [parts[2]!, parts[4]!].filter((branch) => !isDevelopmentOnly(branch)).flatMap(possibleValues);
      case "BinaryExpression": {
        const [left, operator, right] = parts;
        if (operator?.name === "LogicOp") return [left!, right!].flatMap(possibleValues);
        return [sourceText(operator!) === "+" ? singleValue(left!) + singleValue(right!) : UNKNOWN];
      }
    }
    return [UNKNOWN];
  }

  function fromTemplate(node: Node, parts: Node[]) {
    let text = "";
    let at = node.from + 1;
    for (const part of parts.filter(({ name }) => name === "Interpolation")) {
      text += source.slice(at, part.from) + singleValue(childrenOf(part)[1]!);
      at = part.to;
    }
    return text + source.slice(at, node.to - 1);
  }

  const packaged = calls.filter(({ argument }) => !isDevelopmentOnly(argument));
  const loaded = packaged.flatMap(({ method, argument }) =>
    possibleValues(argument).map((text): Loaded => {
      const isFile =
        method === "loadFile" || /^file:/i.test(text) || (text === UNKNOWN && sourceText(argument).includes("file:"));
      return isFile ? { page: pagePath(text, appDir) } : { address: text === UNKNOWN ? null : text };
    }),
  );
  return { code, loaded };
}

function childrenOf(node: Node): Node[] {
  const children: Node[] = [];
  for (let child = node.firstChild; child; child = child.nextSibling) if (!/Comment$/.test(child.name)) children.push(child);
  return children;
}

const unquoted = (text: string) => text.slice(1, -1).replace(/\\(.)/gs, "$1");

/** Converts a path or `file:` URL to a path. */
function pagePath(text: string, appDir: string): string | null {
  const path = text
    .replace(/[?#].*$/s, "")
    .replace(/^file:\/*(?=[a-z]:)/i, "")
    .replace(/^file:\/*/i, "/");
  if (!path.trim() || path.includes(UNKNOWN)) return null;
  return /^(?:\/|[a-z]:)/i.test(path) ? posix.normalize(path) : posix.join(appDir, path);
}
