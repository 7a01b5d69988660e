import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Documents } from '../documents/documents.ts'

const dayMs = 24 * 3600_000
const keptMs = 90 * dayMs

/** Nobody reads these any more after a while: the links in a mail run out, and feedback is about a former version. */
const collections = ['mail', 'session-feedback']

/** Deletes old records now and once a day. Returns the function that stops it. */
export function forgetOldRecords(documents: Documents): () => void {
  let isStopped = false
  const forget = async () => {
    const oldest = new Date(Date.now() - keptMs).toISOString()
    for (const path of collections.flatMap((name) => documents.pathsIn(name))) {
      await nextTurn() // A record that isn't in memory takes time to read.
      if (isStopped) return
      const document = documents.get(path)
      if (document && document.createTime < oldest) documents.remove(path)
    }
  }
  const forgetSafely = () =>
    void forget().catch((error: unknown) => console.error('Old records could not be deleted:', error))
  forgetSafely()
  const timer = setInterval(forgetSafely, dayMs).unref()
  return () => {
    isStopped = true
    clearInterval(timer)
  }
}
