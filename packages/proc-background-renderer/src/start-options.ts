export interface StartOptions {
  /** The place of the display to work on in the list of displays; NaN when none is named. */
  displayIndex: number
  /** The part of the display to work on, if not all of it. */
  half?: 'left' | 'right'
  /** Takes the place of the cloud's choice of video server. */
  orvelleServerUrl?: string
  /** Takes the place of the cloud's choice of data channel protocol. */
  dataChannelProtocol?: string
}

/** What the application's command line says to the background process. */
export function startOptions(argv: string[]): StartOptions {
  const valueOf = (option: string) => argv.find((argument) => argument.startsWith(`${option}=`))?.split('=')[1]
  return {
    displayIndex: Number.parseInt(valueOf('--display') ?? '', 10),
    half: argv.includes('--right') ? 'right' : argv.includes('--left') ? 'left' : undefined,
    orvelleServerUrl: valueOf('--orvelle-server-url') || undefined,
    dataChannelProtocol: valueOf('--orvelle-data-protocol') || undefined,
  }
}
