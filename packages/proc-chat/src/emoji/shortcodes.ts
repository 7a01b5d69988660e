const table = `
  smile 😄, grin 😁, joy 😂, wink 😉, sunglasses 😎, heart ❤️,
  cry 😢, sob 😭, angry 😠, poop 💩, cat 😺, kiss 😘,
  blush 😊, star ⭐, fire 🔥, 100 💯, clap 👏, ok 👌,
  thumbsup 👍, thumbsdown 👎, party 🥳, thinking 🤔, sleeping 😴, zzz 💤,
  scream 😱, confused 😕, neutral 😐, yum 😋, hug 🤗, nerd 🤓,
  robot 🤖, alien 👽, ghost 👻, skull 💀, monocle 🧐, exploding_head 🤯,
  money_mouth 🤑, sick 🤢, mask 😷, sweat 😅, relieved 😌, triumph 😤,
  rage 🤬, upside_down 🙃, wave 👋, pray 🙏, see_no_evil 🙈, hear_no_evil 🙉,
  speak_no_evil 🙊, rocket 🚀, tada 🎉, balloon 🎈, gift 🎁, pizza 🍕,
  coffee ☕, beer 🍺, cake 🍰, cookie 🍪, apple 🍎, banana 🍌,
  watermelon 🍉, carrot 🥕, corn 🌽, eggplant 🍆, peach 🍑, rose 🌹,
  sunflower 🌻, cactus 🌵, tree 🌳, palm_tree 🌴, snowflake ❄️, cloud ☁️,
  umbrella ☂️, zap ⚡, rainbow 🌈, moon 🌙, sun ☀️, star2 🌟,
  sparkles ✨, dizzy 💫, boom 💥, collision 💥, anger 💢, droplet 💧,
  sweat_drops 💦, dash 💨, muscle 💪, dancer 💃, man_dancing 🕺, crown 👑,
  ring 💍, gem 💎, key 🔑, loudspeaker 📢, mega 📣, loud_sound 🔊,
  mute 🔇, speaker 🔈, headphones 🎧, microphone 🎤, radio 📻, tv 📺,
  computer 💻, phone 📱, camera 📷, video_camera 📹, movie_camera 🎥, projector 📽️,
  hourglass ⏳, alarm_clock ⏰, watch ⌚, calendar 📅, clipboard 📋, pushpin 📌,
  paperclip 📎, envelope ✉️, email 📧, inbox 📥, outbox 📤, package 📦,
  mailbox 📫, postbox 📮, pencil ✏️, pen 🖊️, paintbrush 🖌️, crayon 🖍️,
  scissors ✂️, ruler 📏, bookmark 🔖, books 📚, book 📖, notebook 📓,
  ledger 📒, newspaper 📰, happy 😀, cherry_blossom 🌸, lock 🔒, unlock 🔓,
  bell 🔔, date 📅
`

const emojiShortcodes = new Map(table.split(',').map((entry) => entry.trim().split(' ') as [string, string]))

/** For the preview only: a sent text keeps its shortcodes as typed. */
export const parseEmojiShortcodes = (text: string): string =>
  text.replace(/:([\w+-]+):/g, (shortcode, name: string) => emojiShortcodes.get(name) ?? shortcode)

/** As in "12:30pm" and "localhost:8080". */
const numberBehindColon = /\w:\d[\w+-]*:?$/

/** The shortcode at the end of the text, closed or still being typed. None begins with a sign, but smileys do. */
export function trailingShortcode(text: string): { name: string; start: number } | undefined {
  if (numberBehindColon.test(text)) return undefined
  const match = /:(\w[\w+-]*):?$/.exec(text)
  return match ? { name: match[1]!, start: match.index } : undefined
}
