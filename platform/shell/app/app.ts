import { EventEmitter } from 'node:events'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { isRunning, runtime, startRuntime } from '../engine/runtime.ts'

type PathName = 'home' | 'appData' | 'userData' | 'sessionData' | 'logs' | 'temp' | 'exe'

class App extends EventEmitter {
  readonly name = 'Orvelle'
  readonly isPackaged = false
  readonly commandLine = new CommandLine()
  readonly #paths = new Map<PathName, string>()
  #ready: Promise<void> | undefined

  /** The engine starts when the application first waits for it: switches count until then. */
  whenReady(): Promise<void> {
    this.#ready ??= this.#start()
    return this.#ready
  }

  isReady(): boolean {
    return isRunning()
  }

  getPath(name: PathName): string {
    const appData = process.env.XDG_CONFIG_HOME || path.join(homedir(), '.config')
    const defaults: Record<PathName, string> = {
      home: homedir(),
      appData,
      userData: path.join(appData, this.name),
      sessionData: path.join(appData, this.name),
      logs: path.join(appData, this.name, 'logs'),
      temp: tmpdir(),
      exe: process.execPath,
    }
    return this.#paths.get(name) ?? defaults[name]
  }

  setPath(name: PathName, folder: string): void {
    this.#paths.set(name, folder)
  }

  quit(): void {
    let isRefused = false
    const event = { preventDefault: () => (isRefused = true) }
    this.emit('before-quit', event)
    if (!isRefused) this.exit()
  }

  exit(code = 0): void {
    this.emit('quit', {}, code)
    const ended = isRunning() ? runtime().engine.stop() : Promise.resolve()
    void ended.finally(() => process.exit(code))
  }

  allWindowsClosed(): void {
    if (this.listenerCount('window-all-closed') > 0) this.emit('window-all-closed')
    else this.quit()
  }

  async #start(): Promise<void> {
    await startRuntime(this.getPath('userData'), this.commandLine.switches())
    this.emit('ready')
  }
}

/** Switches for the engine; they count until it starts. */
class CommandLine {
  readonly #switches = new Map<string, string>()

  appendSwitch(name: string, value = ''): void {
    this.#switches.set(name, value)
  }

  hasSwitch(name: string): boolean {
    return this.#switches.has(name)
  }

  getSwitchValue(name: string): string {
    return this.#switches.get(name) ?? ''
  }

  removeSwitch(name: string): void {
    this.#switches.delete(name)
  }

  switches(): string[] {
    return [...this.#switches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`))
  }
}

export const app = new App()
