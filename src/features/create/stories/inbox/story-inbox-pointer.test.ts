/*
 * Checks the pointer that leads the create tab to a story: when it can be saved, who can read it,
 * which chat it gets bound to and when it is removed. The last test covers the routes to the
 * reader instead. The tests share the signed-in account and localStorage, which are both reset
 * after each one.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { storage } from '@/platform/storage'
import { storyOf } from '../../../../../tests/support/story-inbox'
import { storeChatPointer } from '../../chat/records/chat-pointer'
import {
  clearStoryInboxConversation,
  readStoryInboxConversation,
  readStoryInboxPointerFor,
  saveStoryInboxConversation,
} from './story-inbox-pointer'
import { storyReaderRoute } from './story-reader-route'

/**
 * It names no chat, so the code has to find one, either on saving or on reading.
 */
const saved = { storyId: 's1', assetId: 'a1', reason: 'first-info-saved' } as const

afterEach(() => {
  vi.useRealTimers()
  getAccountState().logout()
  window.localStorage.clear()
})

it('leads to a story only with what it takes to find it', () => {
  expect(saveStoryInboxConversation(saved)).toBe(false)
  getAccountState().login('lin')
  // A failed generation needs a task or an asset to be found by, and a blank id doesn't count.
  // Progress, further down, gets by with the story alone.
  expect(saveStoryInboxConversation({ storyId: 's1', reason: 'generation-failed', taskId: ' ' })).toBe(false)
  expect(saveStoryInboxConversation({ storyId: ' ', reason: 'generation-progress' })).toBe(false)
  expect(saveStoryInboxConversation({ storyId: 's1', reason: 'generation-progress' })).toBe(true)
  getAccountState().login('chen')
  // The storage key is made from the account, so chen looks in another place and lin's pointer
  // survives.
  expect(readStoryInboxConversation()).toBeNull()
  getAccountState().login('lin')
  expect(readStoryInboxConversation()).toMatchObject({ storyId: 's1' })
})

it('keeps a newer pointer when the older one has been shown', () => {
  vi.useFakeTimers()
  getAccountState().login('lin')
  saveStoryInboxConversation({ storyId: 's1', reason: 'generation-progress' })
  const shown = readStoryInboxConversation() ?? undefined
  // The two pointers differ in createdAt alone. With the clock standing still they would be equal,
  // and the newer one would be removed.
  vi.advanceTimersByTime(1)
  saveStoryInboxConversation({ storyId: 's1', reason: 'generation-progress' })
  clearStoryInboxConversation(shown)
  expect(readStoryInboxConversation()).not.toBeNull()
  clearStoryInboxConversation(readStoryInboxConversation() ?? undefined)
  expect(readStoryInboxConversation()).toBeNull()
})

it('shows a story whose details were saved in the chat that was open, or else in the first one that asks', () => {
  getAccountState().login('lin')
  saveStoryInboxConversation(saved)
  expect(readStoryInboxPointerFor(null)).toBeNull()
  // The first chat that asks is written into the pointer, which is why c2 gets nothing afterwards.
  expect(readStoryInboxPointerFor('c1')).toMatchObject({ chatId: 'c1' })
  expect(readStoryInboxPointerFor('c2')).toBeNull()
  // With a chat on record, saving binds the pointer to c3 at once.
  storeChatPointer('lin', { chatId: 'c3', conversationId: null, lastSeq: 1, updatedAt: 1 })
  saveStoryInboxConversation(saved)
  expect(readStoryInboxPointerFor('c3')).toMatchObject({ storyId: 's1' })
})

it('goes without a pointer where nothing can be kept', () => {
  getAccountState().login('lin')
  const full = vi.spyOn(storage, 'set').mockImplementation(() => {
    throw new Error('full')
  })
  expect(saveStoryInboxConversation(saved)).toBe(false)
  full.mockRestore()
})

it('opens what is published for everybody, and everything else as its teller left it', () => {
  const reader = '/pages/consume/novel-read-content'
  const draft = `${reader}?novelId=a1&storyPreview=1&storyId=story-a1&draftSequence=1`
  // A release without a confirmation isn't enough, nor the other way round; the public route takes
  // both.
  expect(storyReaderRoute(storyOf('a1', { releaseId: 'r1' }))).toBe(draft)
  expect(storyReaderRoute(storyOf('a1', { confirmationState: 'confirmed' }))).toBe(draft)
  const published = storyOf('a1', { confirmationState: 'confirmed', releaseId: 'r1' })
  expect(storyReaderRoute(published)).toBe(`${reader}?releaseId=r1`)
})
