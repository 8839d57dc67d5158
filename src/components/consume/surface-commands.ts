/** What a surface is told to do that a view module or a native player shows. */
export interface SurfaceCommand {
  readonly surfaceId: string
  readonly type: 'play' | 'pause' | 'stop' | 'seek'
  /** With "seek" always; with "play" it starts there. */
  readonly positionSeconds?: number
}

/** The owner counts its commands; a view obeys each number once, and none that is older. */
export interface NumberedSurfaceCommand extends SurfaceCommand {
  readonly sequence: number
  /** The last few before it. Rendering shows only the newest of several commands that are given in one turn. */
  readonly earlier?: readonly NumberedSurfaceCommand[]
}

const MAX_EARLIER = 4

export function numberCommand(
  command: SurfaceCommand,
  sequence: number,
  previous: NumberedSurfaceCommand | null,
): NumberedSurfaceCommand {
  if (!previous) return Object.freeze({ ...command, sequence })
  const { earlier = [], ...last } = previous
  return Object.freeze({ ...command, sequence, earlier: [...earlier, last].slice(-MAX_EARLIER) })
}

/** All commands that a view has not passed on yet, in their order. A view that is new begins with the latest. */
export function commandsSince(
  { earlier = [], ...latest }: NumberedSurfaceCommand,
  lastSequence: number | undefined,
): NumberedSurfaceCommand[] {
  if (lastSequence === undefined) return [latest]
  return [...earlier, latest].filter(({ sequence }) => sequence > lastSequence)
}

export function surfaceCommandSender(surfaceId: string, send: (command: SurfaceCommand) => void) {
  return {
    play: () => send({ surfaceId, type: 'play' }),
    pause: () => send({ surfaceId, type: 'pause' }),
    stop: () => send({ surfaceId, type: 'stop' }),
    seek: (positionSeconds: number) => send({ surfaceId, type: 'seek', positionSeconds }),
    seekAndPlay: (positionSeconds: number) => send({ surfaceId, type: 'play', positionSeconds }),
  }
}
