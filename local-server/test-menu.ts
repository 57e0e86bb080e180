/** Where people find the test flavour's menu. On Linux no window shows one. */
export const TEST_MENU = process.platform === "linux" ? "the Test menu (press F10)" : "the Test menu";
