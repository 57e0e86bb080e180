/** The words with which people and agents name what should be built to be installed. */
export const BUILD_KIND_WORDS: readonly string[] = Object.freeze([
  ...["android", "apk", "aab", "mobile", "mobile-app", "mobileapp", "phone", "phone-app", "android-app", "expo"],
  ...["react-native", "reactnative", "rn", "flutter", "capacitor", "gradle"],
  ...["game", "godot", "game-export"],
  ...["desktop", "desktop-app", "electron", "exe", "windows", "mac", "macos", "linux"],
]);
