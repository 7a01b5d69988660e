import { platform } from '@orvelle/lib-ipc/process/platform.ts'
import type { Plugin } from 'vue'

/** Adds a class for the build's platform to the page, so that styles can differ by platform. */
export const platformClassPlugin: Plugin = {
  install() {
    const name = platform.isWindows() ? 'windows' : 'mac'
    document.documentElement.classList.add(name)
    document.body.classList.add(name)
  },
}
