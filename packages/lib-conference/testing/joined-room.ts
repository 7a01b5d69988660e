import { Scope } from '@orvelle/lib-base/scope.ts'
import type { ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { PartsRoom } from '../joined-conference.ts'
import { FakeConference } from './fake-library.ts'

/** A room whose conference is joined; a part that is created with it starts at once. */
export function joinedRoom(params: Partial<ConferenceOpenParams> = {}, fake = new FakeConference()) {
  const joined = { scope: new Scope(), conference: fake.asLibrary, params: params as ConferenceOpenParams }
  /** Resolves when the parts have started. */
  const started: Promise<void>[] = []
  const room: PartsRoom = {
    logger: rootLogger,
    joined,
    onJoined: (listener) => void started.push(Promise.resolve(listener(joined))),
  }
  return { room, conference: fake, scope: joined.scope, started: () => Promise.all(started) }
}
