import { withoutLinks } from '@orvelle/lib-ipc/links/link-text.ts'
import { app } from '@orvelle/shell/electron.ts'

/** The application starts again once it has ended. */
export function relaunchAfterEnd(...switches: string[]): void {
  app.relaunch({ args: [...withoutLinks(process.argv.slice(1)), ...switches] })
}
