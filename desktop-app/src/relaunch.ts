import { findLink } from '@orvelle/lib-ipc/links/link-text.ts'
import { app } from '@orvelle/shell/electron.ts'

/** The application starts again once it has ended. The link that started this run has been handled, so it is dropped. */
export function relaunchAfterEnd(...switches: string[]): void {
  const args = process.argv.slice(1).filter((argument) => !findLink([argument]))
  app.relaunch({ args: [...args, ...switches] })
}
