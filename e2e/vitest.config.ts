import { defineConfig } from 'vitest/config'
import { filesAtOnce } from './files-at-once.ts'
import { becomeOrdinaryUser } from './ordinary-user.ts'

becomeOrdinaryUser()

const noHurryMs = 900_000

export default defineConfig(async () => ({
  test: {
    root: import.meta.dirname,
    include: ['**/*.test.ts'],
    globalSetup: ['../scripts/install-test-programs.mjs', 'build-pages.ts'],
    setupFiles: 'setup.ts',
    // Each wait has a limit of its own (patience.ts) and names what it was for.
    testTimeout: noHurryMs,
    hookTimeout: noHurryMs,
    // Each file has a display and a browser of its own; more of them at once only slow each other down.
    maxWorkers: await filesAtOnce(),
  },
}))
