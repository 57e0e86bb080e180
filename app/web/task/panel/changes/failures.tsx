import type { RejectedChange } from "../../../../bridge/records.ts";
import { Disclosure } from "../../../ui/index.ts";
import { groupFailures } from "./group-failures.ts";

/** Files that could not be restored, and the reason. A long list of files is collapsed. */
export function Failures({ files }: { files: readonly RejectedChange[] }) {
  return groupFailures(files).map(({ text, paths }) =>
    paths.length === 0 ? (
      <p key={text} className="wrap-anywhere">
        {text}
      </p>
    ) : (
      <Disclosure key={text} summary={<span className="text-ink">{text}</span>}>
        <ul className="ui-scroll mb-1.5 max-h-44 pl-5">
          {paths.map((path) => (
            <li key={path} className="wrap-anywhere">
              {path}
            </li>
          ))}
        </ul>
      </Disclosure>
    ),
  );
}
