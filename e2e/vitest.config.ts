import { defineConfig } from 'vitest/config'
import { enterNewHome } from '../scripts/enter-new-home.ts'
import { setup as installTestPrograms } from '../scripts/install-test-programs.ts'
import { filesAtOnce } from './files-at-once.ts'
import { becomeOrdinaryUser } from './ordinary-user.ts'

await installTestPrograms() // Root can, and an ordinary user may not.
becomeOrdinaryUser()
enterNewHome()

const noHurryMs = 900_000

export default defineConfig(async () => ({
  test: {
    root: import.meta.dirname,
    include: ['**/*.test.ts'],
    globalSetup: 'build-pages.ts',
    setupFiles: 'setup.ts',
    // Each wait has a limit of its own (patience.ts) and names what it was for.
    testTimeout: noHurryMs,
    hookTimeout: noHurryMs,
    // Each file has a display and a browser of its own; more of them at once only slow each other down.
    maxWorkers: await filesAtOnce(),
  },
}))
