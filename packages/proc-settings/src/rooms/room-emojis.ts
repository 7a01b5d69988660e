/** The newest set that the emoji font has; later ones would show as boxes. */
const newestVersion = 15.1
const raisedMiddleFinger = '\u{1F595}'

/** The emojis that a room may have as its icon. The list is large, so it is loaded when it is needed. */
export async function loadRoomEmojis(): Promise<{ emoji: string; name: string }[]> {
  const { default: groups } = await import('unicode-emoji-json/data-by-group.json')
  return groups
    .flatMap((group) => group.emojis)
    .filter(({ emoji, emoji_version }) => emoji !== raisedMiddleFinger && Number(emoji_version) <= newestVersion)
}
