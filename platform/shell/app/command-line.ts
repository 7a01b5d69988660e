/** Switches for the engine. They count until it starts; the application's own command line comes first. */
export class CommandLine {
  readonly #switches = new Map<string, string>()

  constructor(argv: readonly string[]) {
    for (const argument of argv) {
      const [, name, value] = /^--([\w-]+)(?:=(.*))?$/s.exec(argument) ?? []
      if (name && enginesOwn.test(name)) this.appendSwitch(name, value)
    }
  }

  appendSwitch(name: string, value = ''): void {
    this.#switches.set(name, value)
  }

  toArguments(): string[] {
    return [...this.#switches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`))
  }
}

/** What passes through from the application's command line; the rest of it is the application's. */
const enginesOwn =
  /^(remote-(debugging|allow)-|use-(fake|file|gl|angle)-|(en|dis)able-|force-|auto-|autoplay-|lang$|v$|vmodule$|log-|proxy-|ignore-|host-)/
