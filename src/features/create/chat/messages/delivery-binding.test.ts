/*
 * Pins down which replies bindCreationDeliveries gives a delivery to, which of several it picks,
 * and which rows it drops or leaves untouched. The helpers build rows, delivery items and a found
 * state; item hashes its text itself, so it fits only a row with the same seq and the same
 * characters. The digest module is imported as a namespace so that the last test can spy on it.
 */
import { expect, it, vi } from 'vitest'
import * as digests from '@/lib/sha256'
import type { CreationDeliveryItem, CreationDeliveryState } from '../creation-delivery-decode'
import { bindCreationDeliveries } from './delivery-binding'
import type { ChatDisplayMessage } from './display-message'

const reply = (seq: number, content: string): ChatDisplayMessage => ({
  id: `seq-${seq}`,
  role: 'assistant',
  seq,
  content,
  timestamp: seq,
})

function item(deliveryId: string, seq: number, text: string, isActive = false): CreationDeliveryItem {
  const textHash = digests.sha256Hex(new TextEncoder().encode(text))
  return {
    delivery: { deliveryId, questionText: '？' },
    sourceStatus: 'current',
    questionActive: isActive,
    replyBinding: { kind: 'message', seq, textHash },
  }
}

const found = (items: CreationDeliveryItem[], currentDeliveryId: string | null = null): CreationDeliveryState => ({
  status: 'found',
  items,
  currentDeliveryId,
})

it('binds a delivery only to the very reply that it was made of', () => {
  // Row 4 has the text but not the number. Row 6 differs from its item by the blank at the end,
  // which is enough to change the digest.
  const rows = [reply(4, '后来呢？'), reply(5, '后来呢？'), reply(6, '后来呢？ ')]
  const bound = bindCreationDeliveries(rows, found([item('d', 5, '后来呢？'), item('e', 6, '后来呢？')]))
  expect(bound.map((row) => row.creationReplyDelivery?.deliveryId)).toEqual([undefined, 'd', undefined])
})

it('chooses the delivery that the server names, else the open question, else the last', () => {
  const items = [item('a', 5, '好'), item('b', 5, '好', true), item('c', 5, '好')]
  const chosen = (state: CreationDeliveryState) => bindCreationDeliveries([reply(5, '好')], state)[0]
  expect(chosen(found(items, 'a'))?.creationReplyDelivery?.deliveryId).toBe('a')
  expect(chosen(found(items))?.creationReplyDelivery?.deliveryId).toBe('b')
  expect(chosen(found([item('a', 5, '好'), item('c', 5, '好')]))?.creationReplyDelivery?.deliveryId).toBe('c')
  expect(chosen(found(items))?.creationReplyDeliveries).toHaveLength(3)
})

it('folds rows that only carry a delivery into their reply', () => {
  const { delivery, ...known } = item('d', 5, '好')
  // No state is passed here, so the delivery can come only from the carrier row. Its binding names
  // 5, not the carrier's own 9.
  const carrier = { ...reply(9, '好'), creationDelivery: { ...delivery, ...known } }
  const rows = bindCreationDeliveries([reply(5, '好'), carrier])
  expect(rows.map((row) => row.creationReplyDelivery?.deliveryId)).toEqual(['d'])
})

it('leaves rows alone in which nothing changes, and digests a text once', () => {
  const digest = vi.spyOn(digests, 'sha256Hex')
  const rows = bindCreationDeliveries([reply(5, '只算一次'), reply(6, '别的')], found([item('d', 5, '只算一次')]))
  // Building the item and the first binding may call the digest, so those calls are forgotten
  // before the second run, which takes the state from the rows.
  digest.mockClear()
  const again = bindCreationDeliveries(rows)
  expect(again.every((row, index) => row === rows[index])).toBe(true)
  expect(digest).not.toHaveBeenCalled()
})
