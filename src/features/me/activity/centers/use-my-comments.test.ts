/*
 * Checks that showing the viewer's comments sends one request for each of the two lists, and no
 * more.
 */
import { afterEach, expect, it } from 'vitest'
import { openOwnPhone, type OwnPhone } from '../../../../../tests/support/own-phone'
import { useMyComments } from './use-my-comments'

let phone: OwnPhone
afterEach(() => phone.close())

it('asks once for each of its two lists', async () => {
  phone = await openOwnPhone()
  const { result } = phone.open(useMyComments)
  // Empties the record in place, so that only what `show` sends is counted.
  phone.sent.splice(0)
  await result.show()
  expect(phone.sent).toEqual(Array(2).fill('GET /api/v1/comments/mine'))
})
