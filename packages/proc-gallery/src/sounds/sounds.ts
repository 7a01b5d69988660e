import { SoundPlayer } from '@orvelle/lib-conference/devices/sound-player.ts'
import microphoneOff from './microphone-off.wav'
import microphoneOn from './microphone-on.wav'
import userJoined from './user-joined.wav'

const players = {
  microphoneOn: new SoundPlayer(microphoneOn),
  microphoneOff: new SoundPlayer(microphoneOff),
  userJoined: new SoundPlayer(userJoined),
}

export function playSound(name: keyof typeof players): void {
  players[name].play().catch(() => {}) // The player has logged the failure.
}
