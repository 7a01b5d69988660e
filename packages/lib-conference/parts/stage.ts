import type { PartsRoom } from '../joined-conference.ts'
import type { Members } from './members.ts'

/** The one member's video that the bridge sends at full size. */
export class Stage {
  readonly #room: PartsRoom
  readonly #members: Pick<Members, 'videoOf'>
  readonly #othersMaxHeight: number

  /** A height of -1 leaves the other videos as large as they are. */
  constructor(room: PartsRoom, members: Pick<Members, 'videoOf'>, othersMaxHeight: number) {
    this.#room = room
    this.#members = members
    this.#othersMaxHeight = othersMaxHeight
  }

  async selectTrack(sourceName: string): Promise<void> {
    const { joined, logger } = this.#room
    if (!joined) {
      logger.warn('Cannot select a track without a conference', { sourceName })
      return
    }
    const participants = joined.conference.getParticipants()
    const videos = participants.flatMap((participant) => participant.getTracksByMediaType('video'))
    const constraints = {
      lastN: 25,
      onStageSources: [sourceName],
      selectedSources: videos.map((track) => track.getSourceName?.()),
      defaultConstraints: { maxHeight: this.#othersMaxHeight, maxFrameRate: 30 },
      constraints: {},
    }
    logger.info(`Setting receiver constraints to ${JSON.stringify(constraints)}`)
    try {
      joined.conference.setReceiverConstraints(constraints)
    } catch (error) {
      logger.info(`Failed to set receiver constraints: ${error}`)
    }
  }

  async selectTrackForUser(participantId: string): Promise<void> {
    const sourceName = this.#members.videoOf(participantId)?.getSourceName?.()
    if (sourceName) await this.selectTrack(sourceName)
    else this.#room.logger.info('The participant has no video track or source name', { participantId })
  }
}
