/** Each line is an emoji and its keywords. */
const table = `
😀 face smile happy grin joy
😁 face beaming smile happy teeth
😂 face laugh tears joy funny
🤣 face rolling laugh floor funny
😃 face smile happy open cheerful
😄 face smile happy laugh pleased
😅 face sweat smile relief nervous
😆 face laugh squint happy satisfied
😉 face wink flirt playful hint
😊 face smile blush happy warm
😋 face yum tasty delicious tongue
😎 face sunglasses cool sun confident
😍 face heart eyes love adore
😘 face kiss heart love flirt
🥰 face hearts love adore happy
😗 face kiss whistle lips pucker
😙 face kiss whistle fond pucker
😚 face kiss closed blush tender
🙂 face smile slight happy friendly
🤗 face hug hands happy embrace
🤩 face star eyes excited amazed
🤔 face thinking thought ponder question
🤨 face eyebrow skeptical doubt suspicious
😐 face neutral expressionless blank
😑 face expressionless flat unimpressed meh
😶 face mouthless silent quiet speechless
🙄 face rolling eyes annoyed whatever
😏 face smirk smug sly flirt
😣 face persevere struggle strain helpless
😥 face sad relieved sweat phew
😮 face open mouth surprised wow
🤐 face zipper mouth secret sealed
😯 face hushed surprised stunned quiet
😪 face sleepy tired drowsy bubble
😫 face tired exhausted worn groan
🥱 face yawn bored tired sleepy
😴 face sleeping asleep zzz snore
😌 face relieved calm peaceful content
😛 face tongue playful cheeky silly
😜 face wink tongue joke playful
😝 face squint tongue prank silly
🤤 face drool hungry craving desire
😒 face unamused annoyed unhappy grumpy
😓 face downcast sweat stressed weary
😔 face pensive sad wistful regret
😕 face confused puzzled unsure hmm
🙃 face upside down silly sarcasm
🤑 face money mouth rich dollar
😲 face astonished shocked amazed gasp
☹️ face frown sad disappointed unhappy
🙁 face frown slight sad down
😖 face confounded frustrated upset quiver
😞 face disappointed sad dejected down
😟 face worried concerned uneasy nervous
😤 face triumph steam huff proud
😢 face cry tear sad upset
😭 face sob cry tears loud
😦 face frown open dismayed startled
😧 face anguished pained distressed stunned
😨 face fearful scared afraid frightened
😩 face weary tired distraught moan
🤯 face exploding head mind blown shocked
😬 face grimace awkward teeth oops
😰 face anxious sweat nervous worried
😱 face scream fear horror shocked
🥵 face hot heat sweat red
🥶 face cold freezing ice blue
😳 face flushed embarrassed blush shy
🤪 face zany crazy goofy wild
😵 face dizzy dazed knocked out
😡 face rage angry mad red
😠 face angry mad annoyed cross
🤬 face swearing cursing rage symbols
😷 face mask sick doctor virus
🤒 face thermometer sick fever ill
🤕 face bandage hurt injured ouch
🤢 face nauseous sick green queasy
🤮 face vomit sick puke ill
🥴 face woozy tipsy drunk dizzy
😇 face halo angel innocent blessed
🥳 face party celebrate hat birthday
🥺 face pleading begging puppy eyes
🤠 face cowboy hat western rodeo
🤡 face clown circus joker funny
🤥 face lying liar nose fib
🤫 face shush quiet secret silence
🤭 face giggle hand oops cover
🧐 face monocle fancy sophisticated classy
🤓 face nerd geek glasses smart
😈 face devil horns smile mischief
👿 face imp devil angry horns
👹 face ogre monster mask demon
👺 face goblin monster mask nose
💀 skull death dead spooky halloween
👻 ghost spooky halloween boo scary
👽 alien ufo space extraterrestrial scifi
🤖 robot android mechanical tech future
💩 poo poop pile dung
😺 cat face smile happy grin
😸 cat face grin smile happy
😹 cat face tears joy laugh
😻 cat face heart eyes love
😼 cat face wry smirk ironic
😽 cat face kiss love
🙀 cat face weary shocked scream
😿 cat face cry tear sad
😾 cat face pouting grumpy
`

const emojis = table
  .trim()
  .split('\n')
  .map((line) => line.split(' '))
  .map(([emoji = '', ...keywords]) => ({ emoji, keywords }))

export function filterEmojis(query: string): typeof emojis {
  const term = query.trim().toLowerCase()
  return emojis.filter(({ emoji, keywords }) => [emoji, ...keywords].some((word) => word.includes(term)))
}
