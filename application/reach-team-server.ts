import { reasonOfFailedFetch } from '@orvelle/lib-base/fetch-failure.ts'

/** Throws with the reason unless a team's server answers at that address. */
export async function reachTeamServer(serverUrl: string): Promise<void> {
  try {
    const answer = await fetch(new URL('/google/v2/index.html', serverUrl))
    if (!answer.ok) throw new Error(`it answers with status ${answer.status}, so it may be no Orvelle server`)
  } catch (error) {
    throw new Error(`The team server at ${serverUrl} can't be used: ${reasonOfFailedFetch(error)}`, { cause: error })
  }
}
