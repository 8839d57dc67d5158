/*
 * Checks which thing listen hears in a sentence: the counted noun with its look, or undefined when
 * no clean name can be cut out.
 */
import { expect, it } from 'vitest'
import { listen } from './listen'

it.each([
  ['外婆有一件没做完的旗袍', '旗袍'],
  ['爷爷留下一盏旧马灯。', '旧马灯'],
  ['爷爷有一盏旧马灯挂在门后', '旧马灯'],
  ['他骑着那辆旧自行车走了', '旧自行车'],
  ['那台缝纫机还在响', '缝纫机'],
  ['一张发黄的照片夹在书里', '照片'],
  ['那把铜钥匙开不了门', '铜钥匙'],
  ['那只搪瓷杯掉了瓷', undefined],
  ['门后是一件红毛衣', '红毛衣'],
  ['她拿着一把红伞来接我', '红伞'],
  ['那把伞总是往我这边歪', '伞'],
  ['一封写了三十年还没有寄出的信', undefined],
])('hears the thing in "%s"', (text, thing) => {
  expect(listen(text).thing).toBe(thing)
})
