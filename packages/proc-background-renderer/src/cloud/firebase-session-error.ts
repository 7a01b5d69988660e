/** The cloud rejected a change to a room's session record. */
export class FirebaseSessionError extends Error {
  override readonly name = 'FirebaseSessionError'
}
