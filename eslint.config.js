import vue from 'eslint-plugin-vue'
import { parser } from 'typescript-eslint'

const LOOKBEHIND = /\(\?<[=!]/.source
// An iPhone before iOS 16.4 can't read a script with a lookbehind: every page that loads it stays empty.
const lookbehind = {
  selector: `Literal[regex.pattern=/${LOOKBEHIND}/]`,
  message: 'iOS before 16.4 knows no lookbehind.',
}
const circle = {
  selector: 'CallExpression[callee.name="goBackOr"] CallExpression[callee.name="openPage"]',
  message: 'The way back from that page would lead here again. Use goUp.',
}

// .vue files, for their templates. Of the other scripts only what oxlint can't check: it reads them faster.
export default [
  { ignores: ['dist/**', '.cache/**', 'node_modules/**', '**/*.{js,mjs,cjs}', '**/*.test.ts'] },
  {
    files: ['src/**/*.ts'],
    languageOptions: { parser },
    linterOptions: { reportUnusedDisableDirectives: 'off' },
    rules: { 'no-restricted-syntax': ['error', lookbehind, circle] },
  },
  ...vue.configs['flat/essential'],
  {
    files: ['**/*.vue'],
    languageOptions: { parserOptions: { parser } },
    rules: {
      'no-restricted-syntax': ['error', lookbehind, circle],
      'vue/no-restricted-syntax': ['error', circle],
      'vue/multi-word-component-names': 'off',
      'vue/no-undef-components': 'error',
      'vue/no-unused-refs': 'error',
      'vue/no-useless-template-attributes': 'error',
      'vue/no-template-target-blank': 'error',
      'vue/no-v-html': 'error',
      'vue/no-loss-of-precision': 'error',
      'vue/no-ref-object-reactivity-loss': 'error',
      'vue/no-duplicate-attr-inheritance': 'error',
      'vue/html-button-has-type': 'error',
      'vue/require-typed-ref': 'error',
      'vue/eqeqeq': ['error', 'always', { null: 'ignore' }],
    },
  },
]
