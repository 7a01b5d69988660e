import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    root: import.meta.dirname,
    include: ['**/*.test.ts'],
    globalSetup: '../scripts/require-programs.mjs',
    setupFiles: 'setup.ts',
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 20_000 } },
    // Each file has a display and a browser of its own; more of them at once only slow each other down.
    maxWorkers: 3,
  },
})
