import type { PartsRoom } from '@orvelle/lib-conference/joined-conference.ts'
import { listen } from '@orvelle/lib-conference/library/listen.ts'
import { powerSaveBlocker } from '@orvelle/shell/electron.ts'
import { once } from 'es-toolkit/function/once'

/** Keeps the display from sleeping, from the first other member until the leave. */
export function keepDisplayAwake(room: PartsRoom): void {
  room.onJoined(({ scope, conference }) => {
    const block = once(() => {
      room.logger.info('Power saving is blocked while the session is in progress')
      const id = powerSaveBlocker.start('prevent-display-sleep')
      scope.add(() => powerSaveBlocker.stop(id))
    })
    if (conference.getParticipants().length > 0) block()
    listen(scope, conference, 'conference.userJoined', block)
  })
}
