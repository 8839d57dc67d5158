/*
 * Numbers commands as an owner does and checks which of them a view still has to carry out.
 */
import { expect, it } from 'vitest'
import { commandsSince, numberCommand, surfaceCommandSender, type NumberedSurfaceCommand } from './surface-commands'

it('brings a view every command, also several that were given before it looked', () => {
  let latest: NumberedSurfaceCommand | null = null
  let sequence = 0
  const sender = surfaceCommandSender('video-1', (command) => {
    sequence += 1
    latest = numberCommand(command, sequence, latest)
  })
  const read = (since?: number) =>
    latest && commandsSince(latest, since).map((command) => [command.sequence, command.type, command.positionSeconds])

  sender.pause()
  expect(read()).toEqual([[1, 'pause', undefined]])
  // Two commands come between two looks; having seen 1, the view gets 2 from the earlier ones and
  // 3 as the latest.
  sender.seek(30)
  sender.seekAndPlay(31)
  expect(read(1)).toEqual([
    [2, 'seek', 30],
    [3, 'play', 31],
  ])
  expect(read(3)).toEqual([])
})
