/*
 * Drives createImagePicker() with a fake pick function, so that a test decides when and how each
 * pick is answered. openPicker() opens a request and records three things: the pick requests, what
 * the phone is told about its documents, and what the caller gets. A user is signed in before each
 * test, since a change of account ends the request.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { createImagePicker, type UploadImageRequest } from './use-image-picker'
import type { ImagePickRequest } from './validate-picked-images'

function openPicker(count = 2) {
  const picks: ImagePickRequest[] = []
  // Holds "cancel" when a whole pick is dropped, or the path of a single discarded picture.
  const documents: string[] = []
  const answers: unknown[] = []
  const picker = createImagePicker((_source, request) => {
    picks.push(request)
    return { cancel: () => documents.push('cancel'), discard: (path) => documents.push(path) }
  })
  const request: UploadImageRequest = {
    purpose: 'story-photo',
    count,
    success: (paths) => answers.push(paths),
    fail: ({ errMsg }) => answers.push(errMsg),
  }
  picker.open(request)
  const pick = (...paths: string[]) => {
    picker.choose('album')
    // choose() adds a request to picks, so the last one is the one to answer.
    picks.at(-1)?.success(paths)
  }
  // Read anew at each call; undefined means that the picker is closed.
  return { picker, request, picks, pick, documents, answers, phase: () => picker.state.value?.phase }
}

beforeEach(() => getAccountState().login('ana'))
afterEach(() => getAccountState().logout())

it('hands the pictures over only when they are confirmed, and lets the phone keep them', () => {
  const { picker, pick, documents, answers, phase } = openPicker()
  pick('a.jpg', ' b.jpg ')
  expect([phase(), answers]).toEqual(['preview', []])
  picker.remove(0)
  picker.confirm()
  expect(answers).toEqual([['b.jpg']])
  // Only the removed picture is discarded. The confirmed one isn't, and no "cancel" follows.
  expect(documents).toEqual(['a.jpg'])
  expect(phase()).toBeUndefined()
})

it('leaves no trace when it is cancelled', () => {
  const { picker, pick, documents, answers, phase } = openPicker()
  pick('a.jpg')
  picker.cancel()
  expect([phase(), answers, documents]).toEqual([undefined, ['chooseImage:fail cancel'], ['cancel']])
})

it('ignores what an earlier pick still answers', () => {
  const { picker, picks, phase } = openPicker()
  picker.choose('album')
  // Goes back to the notice, which makes the first request outdated, so its late answer changes
  // nothing.
  picker.reselect()
  picks[0]?.success(['late.jpg'])
  expect(phase()).toBe('notice')
  expect(picks[0]?.isCurrent?.()).toBe(false)
})

it('explains a failed pick, but not a change of mind', () => {
  const { picker, picks, pick } = openPicker(1)
  const error = () => picker.state.value?.error
  // Two pictures for a count of 1 are refused.
  pick('a.jpg', 'b.jpg')
  expect(error()).toBe('请选择 1 至 1 张图片。')
  picker.choose('camera')
  picks.at(-1)?.fail({ errMsg: 'chooseImage:fail' })
  expect(error()).toBe('无法读取图片，请重试或取消。')
  picker.choose('camera')
  // The capital C shows that case doesn't matter. The cancel leaves no error text behind.
  picks.at(-1)?.fail({ errMsg: 'chooseImage:fail Cancel' })
  expect(error()).toBe('')
})

it('does not confirm a picture that cannot be shown', () => {
  const { picker, pick, answers } = openPicker()
  const lost = () => picker.state.value?.lost
  pick('a.jpg', 'broken.jpg')
  picker.previewFailed('broken.jpg')
  // Leaves only the picture that failed to show, so confirm() has nothing it may hand over.
  picker.remove(0)
  picker.confirm()
  expect([answers, lost()]).toEqual([[], ['broken.jpg']])

  // Chosen again, it is tried again.
  picker.reselect()
  pick('broken.jpg')
  expect(lost()).toEqual([])
  picker.previewFailed('broken.jpg')
  picker.confirm()
  expect(answers).toEqual([])
})

it('ends when somebody else signs in', () => {
  const { picker, pick, answers } = openPicker()
  pick('a.jpg')
  getAccountState().login('bo')
  // Adds no second answer: the caller has the cancel and no paths.
  picker.confirm()
  expect(answers).toEqual(['chooseImage:fail cancel'])
})

it('takes one request at a time', () => {
  const { picker, request, answers } = openPicker()
  picker.open(request)
  // The first request gets no answer here; only the second is turned away.
  expect(answers).toEqual(['chooseImage:fail busy'])
})
