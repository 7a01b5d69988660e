import { globSync, readFileSync } from 'node:fs'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { enterNewHome } from './scripts/enter-new-home.ts'

enterNewHome()

const windows = 'packages/{lib-components,proc-*}/**/*.test.ts'
const others = globSync('{application,desktop-app,installer,packages,platform,services,scripts}/**/*.test.ts', {
  exclude: ['**/node_modules', windows],
})
/** A test that starts programs says so by what it imports. */
const startsPrograms = (file: string) =>
  /child_process|make-certificate|virtual-display/.test(readFileSync(file, 'utf8'))

export default defineConfig({
  plugins: [vue()],
  test: {
    restoreMocks: true,
    // Machines differ, and only a failure takes this long.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    projects: [
      // An emulated page takes longer to load than most tests to run. So these files share processes, and each has a
      // context of its own there. Threads would keep the language in which this process was started.
      { extends: true, test: { name: 'windows', include: [windows], pool: 'vmForks' } },
      { extends: true, test: { name: 'rules', include: others.filter((file) => !startsPrograms(file)) } },
      {
        extends: true,
        test: {
          name: 'programs',
          include: others.filter(startsPrograms),
          globalSetup: 'scripts/install-test-programs.ts',
        },
      },
    ],
  },
})
