/*
 * Collects the innermost rule blocks of all Vue and CSS sources as text and demands the shared
 * overscroll setting from each that declares vertical scrolling.
 */
import { expect, it } from 'vitest'

const files = import.meta.glob<string>(['/src/**/*.vue', '/src/**/*.css'], {
  query: '?raw',
  import: 'default',
  eager: true,
})
const SCROLLS_DOWN = /overflow(-y: (auto|scroll)|: (hidden |clip )?(auto|scroll));/

it('lets no list bounce at its ends', () => {
  const rules = Object.entries(files).flatMap(([path, text]) =>
    [...text.matchAll(/([^{};]*)\{([^{}]*)\}/g)].map(([, selector = '', body = '']) => ({
      place: `${path}: ${selector.trim()}`,
      body,
    })),
  )
  const lists = rules.filter(({ body }) => SCROLLS_DOWN.test(body))
  // Guards against an empty pass, should the pattern or the file globs stop matching.
  expect(lists.length).toBeGreaterThan(10)
  const bouncing = lists.filter(({ body }) => !body.includes('overscroll-behavior-y: var(--lumo-page-overscroll-y)'))
  expect(bouncing.map(({ place }) => place)).toEqual([])
})
