import { createRoot } from "react-dom/client";
import { openRpcSession } from "./foundation/rpc-session.ts";
import { Welcome } from "./foundation/welcome.tsx";
import "./styles.css";

const root = createRoot(document.getElementById("root")!);
if (import.meta.env.VITE_FLAVOR === "test" && window.location.pathname === "/gallery") {
  import("./ui/gallery.tsx").then(({ Gallery }) => root.render(<Gallery />));
} else {
  root.render(<Welcome session={openRpcSession()} />);
}
