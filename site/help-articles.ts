/*
 * Holds the texts of the help articles as plain data, grouped into categories for chats, the phone
 * app, the desktop app and the web. Each category carries its own articles, and each article has
 * an id, a heading and a body of markup, so a new text needs only a new entry in the right list.
 * Nothing is computed or looked up here. The articles refer to each other through their ids, in
 * links such as “#servers” inside a body, which is the one connection between entries that the
 * types don't check.
 */
import { html, type Markup } from "./html.ts";

/**
 * One help text. The id is for links and the heading for readers, so a heading can be reworded
 * freely while the id stays. For example, “servers” is headed “Working on a server over SSH”, and
 * the link from “cloud-or-computer” doesn't depend on those words.
 */
type Article = {
  /**
   * The target of links, as in href="#voice-mode", so it must be unique across all categories and
   * not just within its own: the desktop has “layout”, and the web therefore “web-layout”. The
   * search script finds an article's sidebar link by this id too, and looks up “q”, “empty” and
   * “topics” for its own elements, so no article should take those names. After renaming an id,
   * search the bodies for the old one: the links are text, and a stale one still compiles. Links
   * from elsewhere would stop working as well.
   */
  id: string;
  /**
   * The full title, which makes sense without the category around it, such as “Notifications when
   * a task ends” beside the label “Notifications”. Short ones like “Zoom” have no label, so the
   * heading is then the only name the article has.
   */
  heading: string;
  /** A shorter heading for the sidebar. */
  label?: string;
  /**
   * Written with the html tag, as it contains elements: paragraphs, numbered steps, keys and
   * links. The search script compares the text of the whole article, without its tags, so words
   * used here decide what a reader finds. Typing “microphone”, for instance, matches the article
   * on dictation through its body, although its heading doesn't have the word.
   */
  body: Markup;
};
/**
 * Articles are nested here instead of naming their category, so each belongs to one group. A topic
 * that differs between apps gets an article in each, with its own id: rating an answer is
 * “rate-replies” under chats and “answer-feedback” under the desktop app.
 */
type Category = { id: string; name: string; about: string; articles: Article[] };

/**
 * The order of categories, and of articles within them, is the order written here; nothing in this
 * module sorts them. The list is built once, when the module loads, and takes no Deployment,
 * unlike the page functions that receive the site. A text that has to differ between deployments
 * therefore can't get its value from here.
 */
export const HELP: Category[] = [
  {
    id: "chats",
    name: "Chats and memory",
    about: "What is kept, and what you share.",
    articles: [
      {
        id: "memory",
        label: "What Velmo remembers",
        heading: "What Velmo remembers about you",
        body: html`<p>Your chats, workspaces and settings stay in your account until you delete them. A new chat knows what you write and attach there, and the workspace it belongs to.</p>`,
      },
      {
        id: "share-chat",
        label: "Share a chat",
        heading: "Share a chat as a read-only link",
        body: html`<ol><li>Open the chat in its workspace, and press “Share a copy” above it.</li><li>Press “Create link”, then “Copy link”.</li></ol><p>Everybody with the link can read the chat. To end that, press “Share a copy” again, then “Turn off link”.</p><p>Did somebody send you a link to a chat? Open it to read, signed in or not. You see the chat as it was when it was shared: later messages aren’t included, and neither are attachments.</p><p>A very long chat is shared without its earliest messages. The page says so at the top.</p>`,
      },
      {
        id: "temporary-chats",
        heading: "Temporary chats",
        body: html`<p>For a question you don’t want to find again, start a chat of its own and delete it when you have your answer.</p>`,
      },
      {
        id: "rate-replies",
        heading: "Rate a reply",
        body: html`<p>Now and then Velmo asks under an answer whether it was helpful. Press “Yes” or “No”, and add a comment if you like.</p>`,
      },
      {
        id: "sensitive-data",
        label: "Sensitive-data workspaces",
        heading: "Workspaces that hold sensitive data",
        body: html`<p>A workspace that has seen data only you may read can’t be shared. To share something similar, create a template from one of its apps and start a new workspace from it.</p>`,
      },
    ],
  },
  {
    id: "phone",
    name: "Phone app",
    about: "Talk, search and share on the go.",
    articles: [
      {
        id: "voice-mode",
        heading: "Voice mode",
        body: html`<p>Talk with Velmo and hear its answers, without typing. What was said stands in the chat afterwards.</p>`,
      },
      {
        id: "dictation",
        heading: "Dictation",
        body: html`<p>Say your message instead of typing it. Your words appear in the message box, so you can correct them before you send. The first time, your phone asks whether Velmo may use the microphone.</p>`,
      },
      {
        id: "read-aloud",
        heading: "Read a reply aloud",
        body: html`<p>Have a reply read to you while your hands or eyes are busy. To talk back, use <a href="#voice-mode">voice mode</a>.</p>`,
      },
      {
        id: "search",
        heading: "Search your chats",
        body: html`<p>Type a word that you remember, and open the chat it stands in.</p>`,
      },
      {
        id: "edit-message",
        label: "Edit a message",
        heading: "Edit an earlier message",
        body: html`<p>Change what you asked, and Velmo answers anew from there.</p>`,
      },
      {
        id: "download",
        heading: "Download an output",
        body: html`<p>Save what Velmo made as a file on your phone, to open it in another app or send it on.</p>`,
      },
      {
        id: "replies",
        label: "Code, maths and tables",
        heading: "Code, maths and tables in replies",
        body: html`<p>Code keeps its lines, formulas are set as formulas, and tables as tables. What is wider than the screen scrolls sideways.</p>`,
      },
      {
        id: "notifications",
        label: "Notifications",
        heading: "Notifications when a task ends",
        body: html`<p>Put the phone away while Velmo works: it tells you when the task has ended. If you hear nothing, allow notifications for Velmo in your phone’s settings.</p>`,
      },
      {
        id: "share-into-velmo",
        label: "Share into Velmo",
        heading: "Share into Velmo from other apps",
        body: html`<p>In another app, press Share and choose Velmo. What you share comes along into a message.</p>`,
      },
      {
        id: "widget",
        label: "Widget and shortcuts",
        heading: "Home-screen widget and shortcuts",
        body: html`<p>Add Velmo’s widget to your home screen to begin from there. Hold the app’s icon for its shortcuts.</p>`,
      },
      {
        id: "haptics",
        heading: "Vibration",
        body: html`<p>The app answers some touches with a short vibration. It stays still when your phone’s own touch vibration is off.</p>`,
      },
      {
        id: "password",
        label: "Show your password",
        heading: "See your password as you type",
        body: html`<p>Press the eye in the password field to read what you typed, and again to hide it.</p>`,
      },
    ],
  },
  {
    id: "desktop",
    name: "Desktop app",
    about: "Your computer and your servers.",
    articles: [
      {
        id: "cloud-or-computer",
        label: "Cloud or this computer",
        heading: "Work in the cloud or on this computer",
        body: html`<p>In the cloud, a task goes on while your computer is off. On this computer, Velmo Code works in a folder you choose, and on your own <a href="#servers">servers over SSH</a>.</p><p>You choose the place under the message box, before you send.</p>`,
      },
      {
        id: "layout",
        heading: "Resize the panels",
        body: html`<p>Drag the dividers between the sidebar, the chat and the preview. To get the first sizes back, open Settings, Appearance, and press “Reset layout”.</p>`,
      },
      {
        id: "appearance",
        heading: "Theme and accent colour",
        body: html`<p>Both are in Settings, under Appearance. “System” follows your computer’s light or dark setting.</p>`,
      },
      {
        id: "zoom",
        heading: "Zoom",
        body: html`<p>Press <kbd>Ctrl</kbd> with <kbd>+</kbd> or <kbd>−</kbd> to make everything larger or smaller, and with <kbd>0</kbd> for the normal size. On a Mac it is <kbd>⌘</kbd>.</p>`,
      },
      {
        id: "answer-feedback",
        heading: "Rate an answer",
        body: html`<p>When Velmo asks under an answer whether it was helpful, press “Yes” or “No”. It asks rarely, and you can close the question.</p>`,
      },
      {
        id: "build-apps",
        label: "Build apps and games",
        heading: "Build Android apps, games and desktop apps",
        body: html`<p>Describe the app or game. Velmo Code writes the project in a folder on your computer and builds the file that people install. What the build needs, it <a href="#install-tools">offers to install</a>.</p>`,
      },
      {
        id: "install-tools",
        label: "Installing tools",
        heading: "When Velmo asks to install tools",
        body: html`<p>Some projects need tools such as Java, Node.js or the Android SDK. Velmo says which, how large they are and under which licenses, and installs them only after your yes, into a folder of its own.</p>`,
      },
      {
        id: "required-update",
        heading: "“Update required”",
        body: html`<p>This version is too old to work with Velmo’s server. Install the update that the message offers. Your account and your work stay as they are.</p>`,
      },
      {
        id: "servers",
        label: "Servers and SSH",
        heading: "Working on a server over SSH",
        body: html`<p>Velmo Code works on a server the way you do in a terminal: it reads and changes files and runs commands as the account it signs in with.</p>
<ol><li>Open Servers and press “Add server”.</li><li>Enter the address and how to sign in. Velmo asks for a password in a window of its own; the AI never sees it.</li><li>Press “Test” to see that it connects.</li></ol>
<p>Every file it changes is backed up first. To take a change back, press “Undo” in the server’s recent activity.</p>`,
      },
    ],
  },
  {
    id: "web",
    name: "On the web",
    about: "Make the page your own.",
    articles: [
      {
        id: "web-layout",
        heading: "Layout and appearance",
        body: html`<p>Fold the sidebar away when you need the room. Theme and accent colour are in Settings, under Appearance.</p>`,
      },
    ],
  },
];
