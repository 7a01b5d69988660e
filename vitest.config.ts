import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  plugins: [vue()],
  test: {
    include: ['{desktop-app,packages,platform,services,scripts}/**/*.test.ts'],
    restoreMocks: true,
  },
})
