/*
 * Opens the editor on a simulated phone and replaces fetch to bring about two awkward timings: a
 * save that lands between two readings of a story, and a page that is left and shown again during
 * a cover upload. Each test then checks what the creator gets to see.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { copies } from '@/api/own-changes'
import { pause } from '@/lib/pause'
import { messages } from '@/platform/messages/message-state'
import { poseAlbum } from '../../../../../tests/support/album'
import { openOwnPhone, type OwnPhone } from '../../../../../tests/support/own-phone'
import { createKnownDetails } from './novel-details'
import { useNovelEditor } from './use-novel-editor'
import { writeDetails } from './write-details'

const novelId = 'novel-sample-early'
const details = { title: '算盘响了一夜', authorName: '何', tags: ['回忆'], releasePreset: 'public' } as const

let phone: OwnPhone
beforeEach(async () => {
  phone = await openOwnPhone('heqingshan')
})
afterEach(() => phone.close())

it('opens a story as it is when its save only ends meanwhile', async () => {
  // Kept before the stub replaces it; calling the global one inside the stub would call the stub
  // again.
  const { fetch } = globalThis
  let readings = 0
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    // Only requests for the story itself are counted. The count is past 2 once the save below
    // sends its own requests, so they can't start another save.
    if (address.endsWith(`/novels/${novelId}`) && (readings += 1) === 2) {
      // Gets known details of its own, so the page isn't told of this save and meets it as a
      // foreign change.
      await writeDetails({ novelId, revision: 1, details }, createKnownDetails())
      await pause(copies.lagMs)
    }
    return fetch(address, init)
  })
  const { view } = phone.open(useNovelEditor, { novelId }).result
  await vi.waitFor(() => expect(view.value.hydrating).toBe(false))
  expect(view.value).toMatchObject({ ...details, conflict: false })
})

it('tells a creator who was away for a moment that a new cover may not have come', async () => {
  const { result: page, hide, show } = phone.open(useNovelEditor, { novelId })
  await vi.waitFor(() => expect(page.view.value.hydrating).toBe(false))
  poseAlbum()
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    if (!address.endsWith('/cover')) return fetch(address, init)
    // Leaving and returning happen before the answer, so the refusal reaches a visit that is no
    // longer the one that started the upload.
    hide()
    show()
    return Response.json({ error: { code: 'invalid_image' } }, { status: 422 })
  })
  page.uploadCover()
  await vi.waitFor(() => expect(page.picker.state.value).toBeDefined())
  page.picker.choose('album')
  await vi.waitFor(() => expect(page.picker.state.value?.phase).toBe('preview'))
  page.picker.confirm()
  // The story's title stands in front, since the creator may be looking at something else by then.
  await vi.waitFor(() => expect(messages.state.toast?.text).toMatch(/^《.+》：封面可能没有更换/))
  messages.hideToast()
})
