/*
 * Writes a text, lets go of the sent words and compares the rest. With 外婆在巷口修伞。 the match stops
 * after 外婆, 修伞。 goes from the end, and 在巷口 stays.
 */
import { expect, it } from 'vitest'
import { createComposerText } from './composer-text'

it.each([
  ['外婆修伞。', '', 'nothing was added'],
  [' 外婆修伞。\n', '', 'there were blanks around it'],
  ['外婆修伞。她不爱说话 ', '她不爱说话 ', 'somebody types on'],
  ['从前，外婆修伞。', '从前，', 'something was put before it'],
  ['外婆在巷口修伞。', '在巷口', 'something was put into it'],
  ['外婆补伞。', '外婆补伞。', 'it was changed'],
])('takes exactly the words that were sent from %j, and leaves %j, when %s', (written, left) => {
  const composer = createComposerText()
  composer.replaceDraft(written)
  composer.letGo('外婆修伞。')
  expect(composer.draft.value).toBe(left)
})
