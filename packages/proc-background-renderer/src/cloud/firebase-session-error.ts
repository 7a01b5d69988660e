/** A change of a room's session record that the cloud didn't take. */
export class FirebaseSessionError extends Error {
  override readonly name = 'FirebaseSessionError'
}
