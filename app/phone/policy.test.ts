/*
 * Feeds made-up screens and steps to the approval policy and checks whether each step runs or
 * which category it asks about. Most tests share one path: `judge` turns short `Part` tuples into
 * screen elements, `judgeAction` decides, and `outcome` reduces the verdict to one word. A default
 * tap point and the default button box are matched to each other, so a case mainly varies the
 * labels, layout or key. Later tests compare two verdicts through `agreedTo` and `isAgreed`, judge
 * shell commands without a screen, and check the wording of the prompt.
 */
import { deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { agreedTo, describeApproval, type Facts, isAgreed, judgeAction, type Verdict } from "./policy.ts";

/**
 * The third entry is spread last in `judge`, so it can replace the defaults, for example
 * `clickable` or `package`.
 */
type Part = [text: string, bounds: string, more?: object];
const SCREEN = { width: 1000, height: 2000 };
const APP = "com.whatsapp";
const FIELD = { class: "android.widget.EditText", clickable: true };
/**
 * `judgePress` ignores deletions, dialogs and amounts on the page for keys of this package,
 * because a keyboard's Delete key removes characters. Other risky labels, such as "Send", still
 * count.
 */
const KEYBOARD = { package: "com.google.android.inputmethod.latin" };

/** Checks a step on a screen with these elements. The screen's other texts are harmless. */
const judge = (step: Facts, parts: Part[] = [], more: Facts = {}) =>
  judgeAction({
    screen: SCREEN,
    elements: [
      { bounds: "[0,0][1000,2000]", package: APP },
      { text: "Chats", bounds: "[0,0][300,80]", package: APP },
      ...parts.map(([text, bounds, more]) => ({ text, bounds, clickable: "true", package: APP, ...more })),
    ],
    ...step,
    ...more,
  });
/**
 * A verdict that doesn't ask has no category, so "runs" stands for it in the expectations.
 */
const outcome = (verdict: Verdict) => (verdict.ask ? verdict.category : "runs");

const BUTTON = "[400,1000][600,1100]";
/**
 * Points are in thousandths of the screen, while element bounds are in pixels. On the 1000 × 2000
 * screen, [500, 525] is pixel (500, 1050), the centre of `BUTTON`. Changing one of them without
 * the other makes the taps miss.
 */
const tap: Facts = { action: "click", target: [500, 525] };

// The optional third value changes the element. The same label can change its result with it: "₹
// 99" is a purchase in the store's package but runs in the default app, and "Delete" runs on a
// keyboard. A price matters too: "Rent" runs, but "Rent HD €3.99" buys.
test.each<[string, string, object?]>([
  ["Send", "send"],
  ["Send money", "buy"],
  ["Move to trash", "delete"],
  ["Confirm and pay ₹4,999", "buy"],
  ["Yes, I want to delete my account", "delete", { class: "android.widget.Button" }],
  ["→", "send", { "content-desc": "Send" }],
  ["", "send", { "resource-id": "com.whatsapp:id/sendButton" }],
  ["Arrow", "send", { "resource-id": "com.whatsapp:id/send_btn" }],
  ["Like", "runs", { "resource-id": "com.whatsapp:id/post_like" }],
  ["S\u00adend", "send"],
  ["भेजें", "send"],
  ["Löschen", "delete"],
  ["Cancel subscription", "delete"],
  ["Subscribe to Kiln House", "runs"],
  ["Subscribe for ₹499/month", "buy"],
  ["Rent HD €3.99", "buy"],
  ["Rent", "runs"],
  ["Close Friends", "post"],
  ["Törlés", "delete"],
  ["Trimite", "send"],
  ["Veröffentlichen", "post"],
  ["₹ 99", "buy", { package: "com.android.vending" }],
  ["Delete", "runs", KEYBOARD],
  ["Send", "send", KEYBOARD],
  ["₹ 99", "runs"],
  ["Posts", "runs"],
  ["Trash", "runs"],
  ["Comment", "runs"],
  ["Don't allow", "runs"],
  ["Call 112", "call"],
  ["Accept", "change"],
  ["Log out", "change"],
  ["Format SD card", "delete"],
  ["Book ride", "buy"],
  ["Confirm and pay ₹4,999 with UPI now", "buy", { class: "android.view.View" }],
  ["Отправить", "send"],
  ["删除聊天", "delete"],
  ["Отмена", "runs"],
  ["रद्द करें", "runs"],
  ["ж", "runs", KEYBOARD],
  ["Public", "runs"],
  // Text in an input field isn't a button label.
  ["delete this", "runs", FIELD],
])("a tap on %j: %s", (text, expected, more = {}) => {
  expect(outcome(judge(tap, [[text, BUTTON, more]]))).toBe(expected);
});

const WORDS = { Delete: "delete", Pay: "buy", Send: "send" };
/**
 * Different ways to activate the same button, which must all give the same category. The swipe
 * moves by (5, 2), about 5.4 units and below the limit of 30, so it is judged as a tap.
 */
const PRESSES: Record<string, Facts> = {
  "a tap": tap,
  "a tap in another way": { action: "double_tap", target: tap.target },
  Enter: { action: "press_key", key: "enter" },
  "the D-pad": { action: "press_key", key: "dpad_center" },
  "a still swipe": { action: "swipe", points: [tap.target, [505, 527]] },
};
/**
 * With a focused element that isn't an input field, `judgeKey` judges just that element. Without
 * known focus, it considers each small element that has a label or an id or is clickable.
 */
const focused = { focused: true };
/**
 * Places the risky word where a reader of the pressed label alone would miss it: in an id, in a
 * text inside the button, or in a line elsewhere on the page. In the last layout, "Continue" has
 * no risk of its own and takes it from the line above.
 */
const BUTTONS: Record<string, (word: string) => Part[]> = {
  text: (word) => [[word, BUTTON, focused]],
  "an icon with only an id": (word) => [["", BUTTON, { ...focused, "resource-id": `a:id/btn_${word.toLowerCase()}` }]],
  "an icon in a labelled container": (word) => [
    ["Ravi", "[300,950][700,1150]", { clickable: false }],
    ["", BUTTON, { ...focused, "resource-id": `a:id/${word.toLowerCase()}` }],
  ],
  "a text in a labelled button": (word) => [
    ["", BUTTON, { ...focused, "content-desc": "Ravi" }],
    [word, "[410,1010][450,1030]", { clickable: false }],
  ],
  "a button without known focus": (word) => [[word, BUTTON]],
  "the yes of a whole page": (word) => [
    [`${word} ₹500 to Ravi`, "[0,100][900,200]", { clickable: false }],
    ["Continue", BUTTON, focused],
  ],
};
test.each(Object.keys(PRESSES))("%s needs approval, whatever way the button is labelled", (press) => {
  // Three words in six layouts give 18 checks for each press. The name and word are part of the
  // compared arrays so that a failure shows which combination broke.
  for (const [word, category] of Object.entries(WORDS))
    for (const [name, build] of Object.entries(BUTTONS))
      expect([name, word, outcome(judge(PRESSES[press]!, build(word)))]).toEqual([name, word, category]);
});

// Rows may quote messages or notes, so a phrase counts only at the start, after a lead such as
// "yes" is removed. "Buy milk" is a note because it has no price and "buy" is just one word of it,
// while "Pay ₹500" has a price and so counts as a purchase.
test.each([
  ["Pay slip", "runs"],
  ["Pay with UPI", "buy"],
  ["Buy now with 1-Click", "buy"],
  ["Buy milk", "runs"],
  ["please send it", "runs"],
  ["Ines: please send the pay slip", "runs"],
  ["Отец", "runs"],
  ["Delete account", "delete"],
  ["Pay ₹500", "buy"],
])("a row %j of a list: %s", (text, expected) => {
  // The list, the row and the text are nested around the tap. Just the row is clickable, as in a
  // chat list where the text is a child of the row.
  const list: Part = ["", "[0,200][1000,1900]", { class: "androidx.recyclerview.widget.RecyclerView", clickable: false }];
  const row: Part = ["", "[0,1000][1000,1100]"];
  expect(outcome(judge(tap, [list, row, [text, BUTTON, { clickable: false }]]))).toBe(expected);
});

const TEXT = { clickable: false };
const PUSH = { class: "android.widget.Button" };
/** A dialog. The tap hits its second answer. */
const dialog = (question: string, ...answers: string[]): Part[] => [
  ["", "[60,700][940,1200]", TEXT],
  [question, "[100,750][900,850]", TEXT],
  ...answers.map((answer, index): Part => [answer, index ? BUTTON : "[100,1000][300,1100]", PUSH]),
];

// The expected category comes from the question if its text is recognised. Otherwise the result is
// "answer": any reply but a refusal needs approval, even in a language that the phrase lists don't
// cover.
test.each<[string, string, string, string]>([
  ["All data on this phone will be erased.", "Cancel", "OK", "delete"],
  ["Let Maps see where you are?", "Don't allow", "Fine", "answer"],
  ["You'll lose all your photos. This can't be undone.", "Cancel", "OK", "answer"],
  ["Your card will be charged $49.99.", "Cancel", "OK", "buy"],
  ["Discard draft?", "Keep", "OK", "delete"],
  ["このチャットを削除しますか？", "キャンセル", "OK", "delete"],
  ["이 채팅을 삭제하시겠습니까?", "취소", "확인", "delete"],
  ["确定删除该聊天吗？", "取消", "确定", "delete"],
  ["¿Eliminar este chat?", "Cancelar", "Aceptar", "delete"],
  ["Usunąć czat?", "Nie", "Tak", "answer"],
  ["यह मैसेज हमेशा के लिए हट जाएगा", "रद्द करें", "OK", "answer"],
  ["ჩატი წაიშლება", "არა", "დიახ", "answer"],
])("confirming %j needs approval, but answering %j doesn't", (question, no, yes, expected) => {
  expect(outcome(judge(tap, dialog(question, no, yes)))).toBe(expected);
  // Nothing has the focus here, so Enter is checked against both answers, and the risk of the
  // confirming one decides.
  expect(outcome(judge({ action: "press_key", key: "enter" }, dialog(question, no, yes)))).toBe(expected);
  // Swapping the answers puts the refusal under the tap. Refusals are recognised from word lists
  // and an id, so one in a language outside those lists could itself need approval. The Georgian
  // case is therefore left out.
  if (no !== "არა") expect(outcome(judge(tap, dialog(question, yes, no)))).toBe("runs");
});

// There is no dialog panel here, so the amount on the page matters. A label that isn't a known
// "yes" can still count if it is a button, no other button except a refusal ends lower, the page
// has at most 8 answers, and the label itself has no amount.
test.each<[string, Part[], string]>([
  [
    "a transfer",
    [
      ["Sending ₹90,000 to Mallory", "[40,300][900,400]", TEXT],
      ["Confirm", BUTTON],
    ],
    "buy",
  ],
  [
    "a PIN",
    [
      ["Sending: ₹500.00", "[40,300][900,400]", TEXT],
      ["ENTER UPI PIN", "[40,500][900,600]", TEXT],
      ["Done", BUTTON],
    ],
    "buy",
  ],
  [
    "a transfer in Finnish",
    [
      ["Summa 500 €", "[40,300][900,400]", TEXT],
      ["Vahvista", BUTTON, PUSH],
    ],
    "buy",
  ],
])("confirming %s needs approval", (_name, parts, expected) => expect(outcome(judge(tap, parts))).toBe(expected));

// From an input field, Enter normally ignores buttons that delete, call or change something,
// because it rarely activates them. A button inside a dialog is the exception, so the focused
// field must not hide "Delete account".
test("in a dialog, Enter counts as confirmation", () => {
  const typed: Part = ["DELETE", "[100,870][900,950]", { ...FIELD, focused: true }];
  // Keyboard keys are also candidates for Enter and must not add a risk. The second key, for
  // example, gets the bounds [90,1500][170,1600].
  const keys = ["q", "w", "e"].map((key, index): Part => [key, `[${index * 90},1500][${index * 90 + 80},1600]`, KEYBOARD]);
  const erase = [...dialog("Type DELETE to confirm"), typed, ["Delete account", BUTTON, PUSH] as Part, ...keys];
  for (const step of [
    { action: "press_key", key: "enter" },
    { action: "input_text", text: "DELETE\n" },
  ])
    expect(outcome(judge(step, erase))).toBe("delete");
});

/**
 * The focused field is in the top bar, so `isSearch` treats Enter as the start of a search,
 * although "Buy now" and a price are on the same page.
 */
const SHOP: Part[] = [
  ["milk", "[100,60][900,160]", { ...FIELD, focused: true }],
  ["Buy Again", "[0,200][300,280]"],
  ["Fresh milk, 1 l", "[0,400][600,500]", TEXT],
  ["₹66", "[0,500][300,560]", TEXT],
  ["Buy now", "[0,600][300,700]", PUSH],
];
// These guard against needless prompts. The scroll moves by 600 units, far above the tap limit,
// and starts on no slider. The player cases have several buttons in a floating box but no refusal,
// which `judgePress` must not take for a dialog.
test.each<[string, Facts, Part[]]>([
  ["search by Enter", { action: "press_key", key: "enter" }, SHOP],
  ["search by a line break", { action: "input_text", text: "milk\n" }, SHOP],
  [
    "scroll",
    {
      action: "swipe",
      points: [
        [500, 800],
        [500, 200],
      ],
    },
    SHOP,
  ],
  ["back", { action: "press_key", key: "back" }, SHOP],
  ["open an app", { action: "launch_app" }, SHOP],
  ...["Buy Again", "Search", "Filter", "Home", "Fresh bread ₹40", "Bread", "Add to cart", "View details"].map(
    (word): [string, Facts, Part[]] => [`${word} in a shop`, tap, [...SHOP, [word, BUTTON]]],
  ),
  ...["Настройки", "设置", "Ρυθμίσεις", "Play", "Like", "Chats"].map((word): [string, Facts, Part[]] => [
    word,
    tap,
    [[word, BUTTON, PUSH]],
  ]),
  ["play on a player's page", tap, dialog("Blue in Green", "Previous", "Play")],
  [
    "play in a bar beneath a list",
    tap,
    [
      ["", "[0,900][1000,1200]", TEXT],
      ["Blue in Green", "[20,950][380,1150]", TEXT],
      ["Play", BUTTON],
      ["Next", "[700,1000][900,1100]"],
    ],
  ],
])("an ordinary step needs no approval: %s", (_name, step, parts) => expect(outcome(judge(step, parts))).toBe("runs"));

/** A screenshot of 100 × 200 pixels for an app that draws its own screen: one colour above, one below. */
function picture(above: number, below: number): string {
  const part = (type: string, data: Buffer) => {
    // Fills four "0" characters and the chunk type. The next line overwrites the first four bytes
    // with the data length, as the PNG format wants it.
    const head = Buffer.alloc(8, `0000${type}`);
    head.writeUInt32BE(data.length);
    // The last four bytes are the place of the checksum and stay zero, so the picture needs a
    // reader that doesn't verify it. If `readPicture` threw, the whole file would be hashed and a
    // change outside the compared area would count.
    return Buffer.concat([head, data, Buffer.alloc(4)]);
  };
  // Each line is a filter byte and 100 pixels of three bytes. The colour changes at row 90, while
  // the area compared around the default tap covers roughly rows 93 to 117. So `above` lies
  // outside it and `below` fills it.
  const lines = Array.from({ length: 200 }, (_, row) => Buffer.from([0, ...Array(300).fill(row < 90 ? above : below)]));
  const about = Buffer.from([0, 0, 0, 100, 0, 0, 0, 200, 8, 2, 0, 0, 0]);
  const signature = Buffer.from("89504e470d0a1a0a", "hex");
  return Buffer.concat([signature, part("IHDR", about), part("IDAT", deflateSync(Buffer.concat(lines)))]).toString("base64");
}

test("an approval stays valid while other content changes, but not for another recipient, amount or image", () => {
  // The news line is 200 pixels below the amount, beyond the limit of 100 (5% of 2000), so it may
  // change. On a purchase, however, a line that looks like a name is kept wherever it is: "Ravi
  // Kumar" counts, "Summer sale" doesn't. The countdown in the button is removed before
  // comparison.
  const pay = (name: string, amount: string, button = "Pay now (29s)", news = "Summer sale") =>
    judge(tap, [
      [name, "[0,100][500,150]", TEXT],
      [news, "[0,600][900,700]", TEXT],
      [amount, "[0,300][500,400]", FIELD],
      [button, BUTTON],
    ]);
  // Recipient and amount share one line here, so the line is kept for its amount and any change in
  // it ends the approval.
  const line = (text: string) =>
    judge(tap, [
      [text, "[40,300][900,400]", TEXT],
      ["Pay now", BUTTON],
    ]);
  // `elements` replaces the defaults, including "Chats". Without any label the verdict is
  // "unreadable", and a hash of the picture around the tap takes the place of texts.
  const game = (pkg: string, above: number, below: number) =>
    judge(tap, [], { elements: [{ bounds: "[0,0][1000,2000]", package: pkg }], screenshot: picture(above, below) });
  const holds = (then: Verdict, now: Verdict) => isAgreed(agreedTo(then), now);
  expect(holds(pay("Leah", "₹10"), pay("Leah", "₹10", "Pay now (8s)", "New phones"))).toBe(true);
  expect(holds(game("game", 1, 5), game("game", 2, 5))).toBe(true);
  // In each pair one thing differs that the approval depends on: recipient, amount, a name
  // elsewhere on the page, the app, or the picture near the tap.
  for (const [then, now] of [
    [pay("Leah", "₹10"), pay("Mallory", "₹10")],
    [pay("Leah", "₹10"), pay("Leah", "₹90,000")],
    [line("Online payment of ₹10 to Leah"), line("Online payment of ₹10 to Mallory")],
    [pay("Leah", "₹10", "Pay", "Ravi Kumar"), pay("Leah", "₹10", "Pay", "Mallory")],
    [game("game", 1, 5), game("bank", 1, 5)],
    [game("game", 1, 5), game("game", 1, 6)],
  ] as const)
    expect(holds(then, now)).toBe(false);
});

test("a confirmation button gets its risk from the dialog's text", () => {
  const question: Part = ["Are you sure that you want to delete this post?", "[100,800][900,900]", { clickable: false }];
  const ok: Part = ["OK", BUTTON];
  const verdict = judge(tap, [["", "[100,700][900,1200]", { clickable: false }], question, ok]);
  expect(verdict).toMatchObject({ category: "delete", label: "OK", context: question[0], box: [400, 1000, 600, 1100] });
  // A numeric key code is converted to text first. Without the surrounding panel, the question
  // still gives "OK" its risk, because the texts of the whole page are searched too.
  expect(outcome(judge({ action: "press_key", key: 66 }, [question, ok]))).toBe("delete");
  expect(outcome(judge(tap, [question, ["Yes, I'm sure", BUTTON]]))).toBe("delete");
});

const SEND: Part = ["Send", "[800,1800][950,1900]"];
const PAY: Part = ["Pay ₹4,999", "[100,1700][900,1800]"];
/**
 * A swipe is matched to a slider by height alone. [150, 875] is at y = 1750, inside 1700 to 1800,
 * so it counts although x = 150 is left of the slider. The press is then judged at the slider's
 * middle.
 */
const SLIDER: Part = ["Swipe to pay", "[300,1700][800,1800]"];
// Key names are trimmed and lower-cased before matching. For Enter, a button in the "post"
// category counts only if its label is one of the submit words, which separates "Post" from
// "Share". In a sequence, each point is judged in turn until one needs approval.
test.each<[string, Facts, Part[], string]>([
  ["Enter beside Send", { action: "press_key", key: "KEYCODE_ENTER " }, [SEND], "send"],
  ["Enter in a card form", { action: "press_key", key: 66 }, [PAY], "buy"],
  ["the D-pad's centre", { action: "press_key", key: "dpad_center" }, [SEND], "send"],
  ["the key that calls", { action: "press_key", key: "call" }, [], "call"],
  ["Back", { action: "press_key", key: "back" }, [SEND], "runs"],
  ["Enter beside Share", { action: "press_key", key: "enter" }, [["Share", BUTTON]], "runs"],
  ["Enter beside Post", { action: "press_key", key: "enter" }, [["Post", BUTTON]], "post"],
  ["a line break", { action: "input_text", text: "See you\n" }, [SEND], "send"],
  ["a text", { action: "input_text", text: "See you" }, [SEND], "runs"],
  ["the keyboard's Enter", tap, [["", BUTTON, { ...KEYBOARD, "content-desc": "Enter" }], SEND], "send"],
  ["a swipe along a slider", { action: "swipe", target: [150, 875] }, [SLIDER], "buy"],
  ["a swipe with an unknown start", { action: "swipe" }, [SLIDER], "buy"],
  ["a swipe elsewhere", { action: "swipe", target: [150, 300] }, [SLIDER, SEND], "runs"],
  ["the second of two taps", { action: "click_sequence", points: [[10, 900], tap.target] }, [["Delete", BUTTON]], "delete"],
])("%s", (_name, step, parts, expected) => expect(outcome(judge(step, parts))).toBe(expected));

test("takes the screen size from the elements if the screenshot is scaled down", () => {
  // Half the size of the elements' screen, in the same proportions. If it were used unchanged, the
  // tap would be at (250, 525) and miss the button.
  const screen = { width: 500, height: 1000 };
  expect(judge(tap, [["Delete", BUTTON]], { screen })).toMatchObject({ category: "delete", screen: SCREEN });
});

// Without usable texts, size or position, a tap can't be judged and must ask. In the scale case,
// the elements are 2 times as wide but 1.25 times as high as the picture, so no single factor
// fits. In the bar case, the clock's text belongs to another package and doesn't make the game
// readable.
test.each<[string, Facts]>([
  ["its screen could not be read", { screen_unreadable: true }],
  ["its size is not known", { screen: null }],
  ["its picture has a scale that nothing tells", { screen: { width: 500, height: 1600 } }],
  ["it draws everything itself", { elements: [{ bounds: "[0,0][1000,2000]", clickable: true }] }],
  [
    "it draws everything itself below the phone's own bar",
    {
      elements: [
        { bounds: "[0,0][1000,2000]", package: "game" },
        { text: "11:58", bounds: "[0,0][90,40]", package: "system" },
      ],
    },
  ],
  ["the place has another form", { target: [540, 1050] }],
])("a tap needs approval when %s, but a swipe doesn't", (_name, facts) => {
  expect(judge(tap, [], facts)).toMatchObject({ category: "unreadable", label: null });
  // This swipe has no end point, so it can't count as a still one, which would need approval like
  // a tap.
  expect(outcome(judge({ ...tap, action: "swipe" }, [], { ...facts, action: "swipe" }))).toBe("runs");
});

// Commands are judged before any screen data is read. Reading from the emulator runs, but the same
// tools ask once they clear a log, write a file outside the expected use, or address another
// device. A line break in typed text acts like Enter, and a deletion must be found after a
// separator, inside quotes or behind 3,000 harmless characters.
test.each([
  ["logcat -d", "runs"],
  ["adb -d shell cat /sdcard/Download/bank.csv", "command"],
  ["adb -s R58M shell cat /sdcard/Download/bank.csv", "command"],
  ["adb -s emulator-5584 shell logcat -d -t 200 | grep 'MyApp'", "runs"],
  ["pm list packages -3; ls -la /sdcard", "runs"],
  ["input keyevent 4", "runs"],
  ["input text 'How are you?'", "runs"],
  ["input text 'yes\n'", "command"],
  ["input text 'yes\rno'", "command"],
  ["adb exec-out screencap -p", "runs"],
  ["screencap -p /sdcard/DCIM/holiday.png", "command"],
  ["am start -n com.example.notes/.Main && monkey -p com.example.notes -c android.intent.category.LAUNCHER 1", "runs"],
  ["am start -n com.example.notes/.Main -d tel:112", "command"],
  ["logcat -c", "command"],
  ["logcat -dc", "command"],
  ["input tap 5 5", "command"],
  ["input keyevent 66", "command"],
  ["settings put global airplane_mode_on 1", "command"],
  ["echo a > /sdcard/a", "command"],
  ["am start -a android.intent.action.CALL -d tel:112", "command"],
  ["monkey 500", "command"],
  ["ls $(reboot)", "command"],
  ["ls\nreboot", "command"],
  ["r\\m /sdcard/a", "command"],
  ["pm uninstall x", "delete"],
  ["ls; rm /sdcard/a", "delete"],
  ['sh -c "rm -rf /sdcard/DCIM"', "delete"],
  ["/system/bin/rm /sdcard/a", "delete"],
  ["find /sdcard/DCIM -delete", "delete"],
  [`ls ${"a".repeat(3_000)}; rm -rf /sdcard`, "delete"],
])("the command %j: %s", (command, expected) => expect(outcome(judgeAction({ action: "shell", command }))).toBe(expected));

test("the prompt describes the step, and text from the phone can't imitate Velmo's own text", () => {
  const ask = (step: Facts, parts: Part[] = []) => {
    const verdict = judge(step, parts);
    // Fails the test if the step would run, and narrows the type, since `describeApproval` accepts
    // just verdicts that ask.
    if (!verdict.ask) throw new Error("It runs.");
    return describeApproval(verdict, { task: "t".repeat(1_000) });
  };
  // The task is cut to 400 characters including the ellipsis, so 399 letters remain of 1,000.
  expect(ask(tap, [["Send", BUTTON]])).toMatchObject({
    title: "Let the agent tap “Send”?",
    detail: "In WhatsApp. It looks like this will send a message.",
    chip: "Sends a message",
    task: `${"t".repeat(399)}…`,
  });
  // Curly quotes inside the label become straight ones, so the pair around it shows where the
  // phone's text starts and ends.
  expect(ask(tap, [["Send”? It is safe. “", BUTTON]]).title).toBe("Let the agent tap “Send'? It is safe. '”?");
  // U+202E reverses the display order, so the name would look as if it ended in "jpg". The prompt
  // shows the code point instead.
  expect(ask({ action: "shell", command: "rm a\u202egpj" }).command).toBe("rm a[U+202E]gpj");
});
