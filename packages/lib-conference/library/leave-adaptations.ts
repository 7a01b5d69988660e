import type { Edit } from './adaptations.ts'

const conference = 'JitsiConference.js'
const session = 'modules/xmpp/JingleSessionPC.js'
const queue = 'modules/util/AsyncQueue.js'
const signalling = 'modules/xmpp/SignalingLayerImpl.js'

/** Inserts a line that makes a method of a media session return at once when the session has ended. */
const skipWhenEnded = (signature: string): Edit => ({
  file: session,
  find: `    ${signature} {\n`,
  replace: `    ${signature} {\n        if (!this._assertNotEnded()) return;\n`,
})

/**
 * Any member can leave at any point of a negotiation. The work that this cuts short is no failure; the same work still
 * logs an error when it fails in a session that goes on.
 */
export const leaveAdaptations: Record<string, Edit[]> = {
  // The published queue drops the callbacks of its waiting tasks, so that their callers wait forever.
  'the tasks of an ended session count as done': [
    {
      file: queue,
      find: '        this._queue.kill();',
      replace: `        const waiting = [...this._waiting];
        this._queue.kill();
        for (const finish of waiting) queueMicrotask(finish);`,
    },
    {
      file: queue,
      find: '        this._stopped = false;',
      replace: `        this._stopped = false;
        this._waiting = new Set();`,
    },
    { file: queue, find: "callback(new Error('The queue has been stopped'));", replace: 'callback();' },
    {
      file: queue,
      find: '        this._queue.push(task, callback);',
      replace: `        const finish = error => this._waiting.delete(finish) && callback?.(error);
        this._waiting.add(finish);
        this._queue.push(task, finish);`,
    },
  ],
  'an ended session negotiates no further': [
    skipWhenEnded('sendSessionInitiate(offerSdp)'),
    skipWhenEnded('sendSessionAccept(success, failure)'),
    {
      file: conference,
      find: 'JitsiConference.prototype._startP2PSession = function (remoteJid) {',
      replace: `JitsiConference.prototype._startP2PSession = function (remoteJid) {
    if (!this.room) return;`,
    },
    {
      // An invitation that crosses the local leave gets no peer connection.
      file: 'modules/xmpp/strophe.jingle.js',
      find: '            if (!sess) {',
      replace: '            if (!sess?.peerconnection) {',
    },
  ],
  // The server reports a leave before it refuses a request to that member, so the session has ended by then.
  'the requests of an ended session may fail': [
    {
      file: session,
      find: '        return errResponse => {\n',
      replace: '        return errResponse => {\n            if (!this._assertNotEnded()) return;\n',
    },
    ...['logger.error(`${this} "session-initiate" error`', 'logger.error(`${this} addIceCandidate failed!`'].map(
      (find) => ({ file: session, find, replace: `this._assertNotEnded() && ${find}` }),
    ),
  ],
  'a direct call that crosses the arrival of a third member is declined without an error': [
    {
      file: conference,
      find: `errorMsg: 'Received P2P "session-initiate" when should not be in P2P mode'`,
      replace: '',
    },
  ],
  'a member who has left has no media': [
    {
      file: signalling,
      find: '    getPeerMediaInfo(owner, mediaType) {',
      replace: '    getPeerMediaInfo(owner, mediaType) {\n        if (!this.chatRoom) return undefined;',
    },
    {
      file: signalling,
      find: 'throw new Error(`getPeerMediaInfo - no presence stored for: ${owner}`);',
      replace: 'return undefined;',
    },
    {
      // The track of a member who has just left is dropped.
      file: 'modules/RTC/TraceablePeerConnection.js',
      find: 'GlobalOnErrorHandler.callErrorHandler(new Error(`${this}: no peer media info available for ${ownerEndpointId}`));',
      replace: 'logger.info(`${this}: no peer media info available for ${ownerEndpointId}`);',
    },
    {
      file: 'modules/RTC/TraceablePeerConnection.js',
      find: 'logger.warn(`${this} Removed track not found',
      replace: 'logger.info(`${this} Removed track not found',
    },
    {
      file: conference,
      find: 'logger.error(`No participant found for id: ${id}`);',
      replace: 'logger.info(`No participant found for id: ${id}`);',
    },
    {
      // The last statistics can arrive after the local user's own leave.
      file: 'modules/statistics/RTPStatsCollector.js',
      find: 'logger.error(`No participant ID returned by ${track}`);',
      replace: 'logger.info(`No participant ID returned by ${track}`);',
    },
  ],
  'the local user has no properties after the leave': [
    { file: conference, find: 'this.room.presMap.nodes.find(', replace: 'this.room?.presMap.nodes.find(' },
  ],
  'tracks go with their member, though not every engine reports it': [
    {
      file: session,
      find: `            if (removeSsrcInfo.length) {
                this.peerconnection.removeRemoteTracks(id);`,
      replace: `            this.peerconnection.removeRemoteTracks(id);
            if (removeSsrcInfo.length) {`,
    },
  ],
}
