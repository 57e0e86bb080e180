/** A window with an overlaid page, controlled by the test from another process. */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app, BaseWindow, WebContentsView } from "electron";

/**
 * Encoding the markup keeps a bare # or % from being read as URL syntax, which would cut the page
 * short or garble it.
 */
const page = (html: string) => `data:text/html,${encodeURIComponent(`<!doctype html>${html}`)}`;

// Set before the app is ready, so that the persistent partition of `home` starts out empty on each
// run.
app.setPath("userData", mkdtempSync(join(tmpdir(), "velmo-views-")));
void app.whenReady().then(async () => {
  const window = new BaseWindow({ width: 1000, height: 700 });
  const home = new WebContentsView({ webPreferences: { partition: "persist:home" } });
  window.contentView.addChildView(home);
  home.setBounds({ x: 0, y: 0, width: 1000, height: 700 });
  const view = new WebContentsView({ webPreferences: { partition: "over" } });
  view.setBounds({ x: 500, y: 100, width: 400, height: 300 });
  // With Ctrl+K held back, the page's input never adds " k" to the title, while another letter
  // pressed there with Ctrl can.
  view.webContents.on("before-input-event", (event, input) => {
    if (input.control && input.key === "k") event.preventDefault();
  });
  // Children added later lie on top, so this has to come after `home`.
  window.contentView.addChildView(view);
  await home.webContents.loadURL(
    page("<body id='home' style='background:white'><script>var clicks = 0; addEventListener('click', () => clicks++)</script>"),
  );
  // The title records what reached the page: a press turns "Over" into "Over pressed". The
  // button's corner at 20,20 lies at 520,120 in the window until `move` runs.
  await view.webContents.loadURL(
    page(`<title>Over</title><body style="margin:0;background:rgb(0,128,0);height:2000px">
<button style="position:absolute;left:20px;top:20px;width:100px;height:40px" onclick="document.title += ' pressed'">Press</button>
<input style="position:absolute;left:20px;top:100px;width:200px;height:30px" onkeydown="if (event.ctrlKey && event.key.length === 1) document.title += ' ' + event.key">
<select style="position:absolute;left:250px;top:20px;width:100px;height:30px"><option>One<option>Two<option disabled>Three</select>
<input type="date" value="2026-12-30" style="position:absolute;left:250px;top:60px;width:130px;height:30px">
<input type="color" style="position:absolute;left:250px;top:100px;width:50px;height:30px">
<p title="A tip" style="position:absolute;left:250px;top:150px;margin:0">Words</p>
<input type="file" style="position:absolute;left:20px;top:150px;width:200px;height:30px">`),
  );
  const commands: Record<string, () => void> = {
    hide: () => view.setVisible(false),
    show: () => view.setVisible(true),
    move: () => view.setBounds({ x: 100, y: 50, width: 400, height: 300 }),
    reload: () => home.webContents.reload(),
  };
  // A chunk is looked up whole, so commands must arrive one at a time; unknown words do nothing.
  process.stdin.on("data", (text) => commands[String(text).trim()]?.());
  // Printed after both pages have loaded, so the test can wait for it before it acts.
  console.log("ready");
});
process.on("SIGTERM", () => app.exit(0));
