import { findMatches } from './find-matches.ts'

addEventListener('message', ({ data: { texts, pattern } }: MessageEvent<{ texts: string[]; pattern: RegExp }>) =>
  postMessage(texts.map((text) => findMatches(text, pattern))),
)
postMessage('ready')
