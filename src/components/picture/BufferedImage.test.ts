/*
 * Checks which picture is on view while one replaces another, and which events reach the parent.
 * The tests report loading and failure by hand on the `img` elements, so they control the order in
 * which pictures answer.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { nextTick } from 'vue'
import BufferedImage from './BufferedImage.vue'

function showImage(src: string, identityKey = '') {
  const image = mount(BufferedImage, { props: { src, identityKey } })
  return {
    image,
    // Reading `element` from a search without a match throws, so this also asserts that the
    // picture is in the tree.
    element: (wanted: string) => image.find(`img[src="${wanted}"]`).element,
    // A picture that is still loading is present but hidden, so it is left out here.
    visible: () =>
      image
        .findAll('img')
        .filter((img) => img.element.style.visibility !== 'hidden')
        .map((img) => img.attributes('src')),
  }
}

async function report(element: Element, event: 'load' | 'error') {
  element.dispatchEvent(new Event(event))
  await nextTick()
}

it('keeps the first picture until the second has loaded, and for good when the second fails', async () => {
  const { image, element, visible } = showImage('a.png')
  expect(visible()).toEqual([])
  await report(element('a.png'), 'load')

  await image.setProps({ src: 'b.png' })
  expect(visible()).toEqual(['a.png'])
  const second = element('b.png')
  await report(second, 'load')
  expect(visible()).toEqual(['b.png'])
  // The element that did the loading stays in use; a fresh one would have to load the picture
  // again.
  expect(element('b.png')).toBe(second)

  await image.setProps({ src: 'broken.png' })
  await report(element('broken.png'), 'error')
  expect(visible()).toEqual(['b.png'])
  expect(image.emitted()).toEqual({ load: [['a.png'], ['b.png']], error: [['broken.png']] })
})

it("never shows one person's picture for another, nor a picture that was taken away", async () => {
  const { image, element, visible } = showImage('a.png', 'lin')
  await report(element('a.png'), 'load')
  await image.setProps({ src: 'b.png', identityKey: 'zhou' })
  // A new identity drops the old picture at once, without waiting for the new one.
  expect(visible()).toEqual([])

  await report(element('b.png'), 'load')
  await image.setProps({ src: '' })
  await image.setProps({ src: 'c.png' })
  expect(visible()).toEqual([])
})

it('ignores a picture that arrives after its successor was asked for', async () => {
  const { image, element, visible } = showImage('a.png')
  await report(element('a.png'), 'load')
  await image.setProps({ src: 'slow.png' })
  // Held before the source changes, because a later search might not find it any more.
  const slow = element('slow.png')
  await image.setProps({ src: 'a.png' })
  await report(slow, 'load')
  expect(visible()).toEqual(['a.png'])
  expect(image.emitted('load')).toEqual([['a.png']])
})
