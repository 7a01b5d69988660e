import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

const windows = 'packages/{lib-components,proc-*}/**/*.test.ts'

export default defineConfig({
  plugins: [vue()],
  test: {
    globalSetup: 'scripts/require-programs.mjs',
    restoreMocks: true,
    // Machines differ, and only a failure takes this long.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    projects: [
      // An emulated page takes longer to load than most tests to run. So these files share processes, and each has a
      // context of its own there.
      { extends: true, test: { name: 'windows', include: [windows], pool: 'vmThreads' } },
      {
        extends: true,
        test: {
          name: 'others',
          include: ['{application,desktop-app,installer,packages,platform,services,scripts}/**/*.test.ts'],
          exclude: ['**/node_modules/**', windows],
        },
      },
    ],
  },
})
