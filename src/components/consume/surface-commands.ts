/** What a video surface is told to do. */
export interface SurfaceCommand {
  surfaceId: string
  type: 'play' | 'pause' | 'stop' | 'seek'
  /** With "seek" always; with "play" it starts there. */
  positionSeconds?: number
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
