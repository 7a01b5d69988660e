import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  plugins: [vue()],
  test: {
    include: ['{desktop-app,packages,platform,services,scripts}/**/*.test.ts'],
    globalSetup: 'scripts/require-programs.mjs',
    restoreMocks: true,
    // For machines that are busy with more than the tests.
    testTimeout: 20_000,
    expect: { poll: { timeout: 5000 } },
  },
})
