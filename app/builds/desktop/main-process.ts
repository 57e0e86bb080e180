/** What an Electron app's main process loads into its windows, as far as its text settles it. Nothing of it is run. */
import { posix } from "node:path";
import { parser } from "@lezer/javascript";

type Node = ReturnType<typeof parser.parse>["topNode"];
/** `isChoice`: the app takes it or another one, as it decides at run time. */
type Value = { text: string; isChoice: boolean };

/** Stands in a text for what is only known at run time. */
const UNKNOWN = "…";
const CHOICES = ["IfStatement", "ConditionalExpression", "SwitchStatement"];
/** However the module is named there: "path.join", "join", "node_path.resolve". */
const JOINS = /^(?:[\w$]+\.)?(?:join|resolve)$/;

export type MainProcess = {
  /** The text without its comments. */
  code: string;
  /** What windows are sent to by `loadURL`. */
  addresses: Value[];
  /** The files that windows show, each null when it is decided at run time. */
  pages: (string | null)[];
};

/** Paths have forward slashes. `mainDir` holds the file itself, `appDir` its package.json. */
export function readMainProcess(source: string, { appDir, mainDir }: { appDir: string; mainDir: string }): MainProcess {
  const textOf = ({ from, to }: Node) => source.slice(from, to);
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
        // Whatever has its name twice, or may change, isn't known.
        const isConstant = node.prevSibling?.name === "const" && node.nextSibling?.name === "Equals" && !names.has(textOf(node));
        names.set(textOf(node), isConstant ? node.nextSibling!.nextSibling : null);
      } else if (name === "CallExpression") {
        const method = /\.(loadURL|loadFile)$/.exec(textOf(node.firstChild!))?.[1];
        const argument = node.getChild("ArgList")?.firstChild?.nextSibling;
        if (method && argument) calls.push({ method, argument });
      }
    },
  });
  code += source.slice(read);

  const known = (text: string): Value[] => [{ text, isChoice: false }];
  const settled = (node: Node) => {
    const values = valuesOf(node);
    return values.length === 1 ? values[0]!.text : UNKNOWN;
  };

  function valuesOf(node: Node): Value[] {
    const parts = childrenOf(node);
    switch (node.name) {
      case "String":
        return known(unquoted(textOf(node)));
      case "ParenthesizedExpression":
        return valuesOf(parts[1]!);
      case "VariableName": {
        const name = textOf(node);
        // Modules make it by themselves, from their own address.
        if (name === "__dirname") return known(mainDir);
        const value = names.get(name);
        // Only what stands before it: so it can't lead back to itself.
        return value && value.to < node.from ? valuesOf(value) : known(UNKNOWN);
      }
      case "MemberExpression":
        return known(textOf(node) === "import.meta.dirname" ? mainDir : UNKNOWN);
      case "CallExpression": {
        const called = textOf(parts[0]!);
        if (called === "app.getAppPath") return known(appDir);
        if (!JOINS.test(called)) return known(UNKNOWN);
        const given = childrenOf(parts[1]!).filter(({ name }) => !["(", ",", ")"].includes(name));
        return known(posix.join(...given.map(settled)));
      }
      case "TemplateString":
        return known(fromTemplate(node, parts));
      case "ConditionalExpression":
        return [parts[2]!, parts[4]!].flatMap((part) => valuesOf(part).map(({ text }) => ({ text, isChoice: true })));
      case "BinaryExpression": {
        const [left, operator, right] = parts;
        if (operator?.name === "LogicOp") return [left!, right!].flatMap(valuesOf);
        return known(textOf(operator!) === "+" ? settled(left!) + settled(right!) : UNKNOWN);
      }
    }
    return known(UNKNOWN);
  }

  function fromTemplate(node: Node, parts: Node[]) {
    let text = "";
    let at = node.from + 1;
    for (const part of parts.filter(({ name }) => name === "Interpolation")) {
      text += source.slice(at, part.from) + settled(childrenOf(part)[1]!);
      at = part.to;
    }
    return text + source.slice(at, node.to - 1);
  }

  const loaded = calls.map(({ method, argument }) => ({ method, argument, values: valuesOf(argument) }));
  const isFile = ({ argument, values }: (typeof loaded)[number]) =>
    textOf(argument).includes("file:") || values.some(({ text }) => /^file:/i.test(text));
  return {
    code,
    addresses: loaded
      .filter(({ method }) => method === "loadURL")
      .flatMap(({ argument, values }) =>
        values.map(({ text, isChoice }) => ({ text, isChoice: isChoice || isUnderCondition(argument) })),
      ),
    pages: loaded
      .filter((call) => call.method === "loadFile" || isFile(call))
      .map(({ values }) => (values.length === 1 ? pageOf(values[0]!.text, appDir) : null)),
  };
}

function childrenOf(node: Node): Node[] {
  const children: Node[] = [];
  for (let child = node.firstChild; child; child = child.nextSibling) if (!/Comment$/.test(child.name)) children.push(child);
  return children;
}

const unquoted = (text: string) => text.slice(1, -1).replace(/\\(.)/gs, "$1");

function isUnderCondition(node: Node): boolean {
  for (let above = node.parent; above; above = above.parent) {
    if (CHOICES.includes(above.name) || above.getChild("LogicOp")) return true;
  }
  return false;
}

/** The file behind a path or a file address. */
function pageOf(text: string, appDir: string): string | null {
  const path = text
    .replace(/[?#].*$/s, "")
    .replace(/^file:\/*(?=[a-z]:)/i, "")
    .replace(/^file:\/*/i, "/");
  if (!path.trim() || path.includes(UNKNOWN)) return null;
  return /^(?:\/|[a-z]:)/i.test(path) ? posix.normalize(path) : posix.join(appDir, path);
}
