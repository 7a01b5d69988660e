declare module '@orvelle/lib-conference/build/client-library.js' {
  import type { ConferenceLibrary } from '@orvelle/lib-conference/library/conference-library.ts'

  /** Needs the globals of a page when it is loaded. */
  const library: ConferenceLibrary
  export default library
}
