import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { getPreferredDevices } from '@orvelle/lib-ipc/preferences/preferred-devices.ts'
import { type Device, followDevices, listDevices } from '../devices/follow-devices.ts'
import type { PartsRoom } from '../joined-conference.ts'
import type { ConferenceLibrary } from '../library/conference-library.ts'

type SpeakersEvents = {
  'speakers-changed': [deviceId: string | undefined]
  /** Emitted after the join and when speakers come or go. Voices that play without any stay silent for good. */
  'speakers-listed': [areThereAny: boolean]
}

/** Decides on the speakers for the members' voices. Only announces the choice; the session window does the playback. */
export class Speakers {
  readonly events = new DelegatingEventEmitter<SpeakersEvents>()
  readonly #room: PartsRoom
  #deviceId: string | undefined

  constructor(room: PartsRoom, library: Pick<ConferenceLibrary, 'mediaDevices'>) {
    this.#room = room
    room.onJoined(({ scope }) => {
      // The players take the preferred ones. If those are missing, their arrival must count as a change.
      this.#deviceId = undefined
      this.events.emit('speakers-changed', undefined)
      followDevices(scope, library, 'audiooutput', (speakers) => {
        const next = chooseSpeakers(speakers, this.#deviceId)
        if (next) this.changeSpeakers(next.deviceId)
        this.events.emit('speakers-listed', next !== undefined)
      })
      const isSpeaker = ({ kind }: Device) => kind === 'audiooutput'
      void listDevices(library).then((devices) => this.events.emit('speakers-listed', devices.some(isSpeaker)))
    })
  }

  changeSpeakers(deviceId: string): void {
    if (deviceId === this.#deviceId) return
    this.#deviceId = deviceId
    this.#room.logger.info('Speaker output changed', { deviceId })
    this.events.emit('speakers-changed', deviceId)
  }
}

function chooseSpeakers(speakers: Device[], current: string | undefined): Device | undefined {
  const find = (id: string | undefined) => speakers.find(({ deviceId }) => deviceId === id)
  const builtIn = speakers.find(({ label }) => label.includes('Built'))
  // The default ones follow the desktop. The built-in ones could be heard by everybody around the user.
  return find(getPreferredDevices().speakerDeviceId) ?? find(current) ?? find('default') ?? builtIn ?? speakers[0]
}
