import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  plugins: [vue()],
  test: {
    include: ['{desktop-app,packages,platform,services,scripts}/**/*.test.ts'],
    globalSetup: 'scripts/require-programs.mjs',
    restoreMocks: true,
    // Machines differ, and only a failure takes this long.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
  },
})
