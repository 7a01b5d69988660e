import { platform } from '@orvelle/lib-ipc/helpers/platform.ts'
import type { Plugin } from 'vue'

/** Marks the page with the system the build is for, so that its styles can differ. */
export const platformClassPlugin: Plugin = {
  install() {
    const name = platform.isWindows() ? 'windows' : 'mac'
    document.documentElement.classList.add(name)
    document.body.classList.add(name)
  },
}
