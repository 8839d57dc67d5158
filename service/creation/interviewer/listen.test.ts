import { expect, it } from 'vitest'
import { listen } from './listen'

it.each([
  ['外婆有一件没做完的旗袍', '旗袍'],
  ['爷爷留下一盏旧马灯。', '旧马灯'],
  ['门后是一件红毛衣', '红毛衣'],
  ['她拿着一把红伞来接我', '红伞'],
  ['那把伞总是往我这边歪', '伞'],
  ['一封写了三十年还没有寄出的信', undefined],
])('hears the thing in "%s"', (text, thing) => {
  expect(listen(text).thing).toBe(thing)
})
