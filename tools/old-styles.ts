import type { Plugin } from 'postcss'

/** The words that older browsers don't know. A mixed colour may hold others, such as `var(--tone)`, but nothing deeper. */
const UNITS = /(-?[\d.]+)(cqw|cqh|cqi|cqb|lh)\b/g
const MIXES = /color-mix\((?:[^()]|\([^()]*\))*\)/g
const CLIP = /^clip$/

/**
 * Writes `100cqh` as `calc(100 * var(--cqh, 1cqh))`, and so on: browsers that don't know the new word have a variable of that
 * name (`styles/old-browsers.css`).
 */
export function writeOldStyles(): Plugin {
  return {
    postcssPlugin: 'old-styles',
    // Once for a whole file: what is written for a single declaration would be read again, for ever.
    Once(root) {
      root.walkDecls((declaration) => {
        declaration.value = declaration.value
          .replace(UNITS, 'calc($1 * var(--$2, 1$2))')
          .replace(MIXES, 'var(--mix, $&)')
          .replace(CLIP, 'var(--clip, clip)')
      })
    },
  }
}
