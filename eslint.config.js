import eslint from '@eslint/js'
import vue from 'eslint-plugin-vue'
import tseslint from 'typescript-eslint'

/** Who may import whom. Each room lists what is closed to it; ARCHITECTURE.md shows the same as a table. */
const rooms = [
  { files: ['desktop-app/**'], closed: ['proc-*', 'cloud', 'conference', 'e2e'] },
  { files: ['packages/lib-ipc/**'], closed: ['*'] },
  {
    files: ['packages/lib-{components,conference,design,surfaces,user-colors}/**'],
    closed: ['proc-*', 'desktop-app', 'platform', 'services'],
  },
  { files: ['packages/proc-*/**'], closed: ['proc-*', 'desktop-app', 'platform', 'services'] },
  { files: ['platform/shell/**'], closed: ['*'] },
  { files: ['platform/webrtc/**'], closed: ['lib-*', 'proc-*', 'desktop-app', 'services'] },
  { files: ['platform/native/**'], closed: ['lib-*', 'proc-*', 'desktop-app', 'services', 'webrtc'] },
  { files: ['services/conference/**'], closed: ['*'] },
  { files: ['services/cloud/**'], closed: ['proc-*', 'lib-components', 'desktop-app', 'platform', 'conference'] },
]

const groups = {
  platform: ['@orvelle/shell/*', '@orvelle/native/*', '@orvelle/webrtc/*'],
  services: ['@orvelle/cloud/*', '@orvelle/conference/*'],
}

const patternsOf = (closed) => closed.flatMap((name) => groups[name] ?? [`@orvelle/${name}/**`, `@orvelle/${name}`])

const noEscape = {
  regex: '^(\\.\\./)+(packages|platform|services|desktop-app|e2e)/',
  message: 'Import other rooms by their package name.',
}
const noNode = {
  group: ['node:*', 'ws', 'x11', 'electron'],
  allowTypeImports: true,
  message: 'Pages have no Node modules.',
}
const noEngine = {
  group: ['x11', 'playwright-core', '@roamhq/wrtc', 'node-pty'],
  message: 'Only platform/ touches the engine, the display or native modules.',
}

export default tseslint.config(
  { ignores: ['**/build/**', '**/node_modules/**', 'e2e/results/**'] },
  eslint.configs.recommended,
  ...tseslint.configs.strict,
  ...vue.configs['flat/recommended'],
  {
    files: ['**/*.{ts,vue}'],
    languageOptions: {
      parserOptions: {
        parser: tseslint.parser,
        projectService: true,
        extraFileExtensions: ['.vue'],
        tsconfigRootDir: import.meta.dirname,
      },
    },
    rules: {
      '@typescript-eslint/no-floating-promises': 'error',
      '@typescript-eslint/no-misused-promises': [
        'error',
        { checksVoidReturn: { arguments: false, attributes: false } },
      ],
    },
  },
  {
    rules: {
      'no-undef': 'off', // the compiler knows better
      'no-empty': ['error', { allowEmptyCatch: false }],
      eqeqeq: ['error', 'always', { null: 'ignore' }],
      '@typescript-eslint/no-non-null-assertion': 'off',
      '@typescript-eslint/no-invalid-void-type': 'off',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', caughtErrors: 'all' }],
      'vue/multi-word-component-names': 'off',
      'vue/require-default-prop': 'off',
      // Layout is the formatter's.
      'vue/html-indent': 'off',
      'vue/max-attributes-per-line': 'off',
      'vue/singleline-html-element-content-newline': 'off',
      'vue/multiline-html-element-content-newline': 'off',
      'vue/html-self-closing': 'off',
      'vue/html-closing-bracket-newline': 'off',
    },
  },
  ...rooms.map(({ files, closed }) => ({
    files,
    rules: {
      '@typescript-eslint/no-restricted-imports': [
        'error',
        {
          patterns: [
            { group: patternsOf(closed), message: 'This room is closed to the importing one (see ARCHITECTURE.md).' },
            noEscape,
            ...(files[0].startsWith('packages/') && files[0] !== 'packages/lib-ipc/**' ? [noNode] : []),
            ...(files[0].startsWith('platform/') ? [] : [noEngine]),
          ],
        },
      ],
    },
  })),
)
