export interface WindowSwitches {
  /** Windows of these kinds open with developer tools. */
  debugWindows: Set<string>
  /** Each pair of windows gets a message channel of its own. */
  isDirectIpc: boolean
}

/** Parses the switches that apply to all windows: `--orvelle-debug=gallery,settings` and `--orvelle-direct-ipc`. */
export function windowSwitches(commandLine: string[]): WindowSwitches {
  const debugNames = commandLine
    .filter((argument) => argument.startsWith('--orvelle-debug='))
    .flatMap((argument) => argument.split('=')[1]!.split(','))
  return {
    debugWindows: new Set(debugNames.filter(Boolean)),
    isDirectIpc: commandLine.includes('--orvelle-direct-ipc'),
  }
}
