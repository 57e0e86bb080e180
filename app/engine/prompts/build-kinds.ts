const words = <Kind extends string>(kind: Kind, list: string) => list.split(" ").map((word) => [word, kind] as const);

/** Words for installable builds in requests of people and agents, each with the kind of build that it means. */
export const KIND_ALIASES = new Map([
  ...words("android", "android apk aab mobile mobile-app mobileapp phone phone-app android-app expo"),
  ...words("android", "react-native reactnative rn flutter capacitor gradle"),
  ...words("game", "game godot game-export"),
  ...words("desktop", "desktop desktop-app electron exe windows mac macos linux"),
]);
export const BUILD_KIND_WORDS: readonly string[] = [...KIND_ALIASES.keys()];
