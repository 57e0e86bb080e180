/** Where people find the test flavour's menu. Windows on Linux show no menu bar. */
export const TEST_MENU = process.platform === "linux" ? "the Test menu (press F10)" : "the Test menu";
