import { createRoot } from "react-dom/client";
import { openRpcSession } from "./foundation/rpc-session.ts";
import { Welcome } from "./foundation/welcome.tsx";
import "./styles.css";

const session = openRpcSession();
createRoot(document.getElementById("root")!).render(<Welcome session={session} />);
