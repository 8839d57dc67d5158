import vue from 'eslint-plugin-vue'
import { parser } from 'typescript-eslint'

// Only .vue files, for their templates: oxlint reads all scripts, and faster.
export default [
  { ignores: ['dist/**', '.cache/**', 'node_modules/**', '**/*.{js,mjs,cjs,ts}'] },
  ...vue.configs['flat/essential'],
  {
    files: ['**/*.vue'],
    languageOptions: { parserOptions: { parser } },
    rules: {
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
