import { pause } from '@/lib/pause'

export interface SocketRequest {
  url: string
  /** The way in which both sides speak. */
  protocol: string
  accessToken: string
  /** Only texts; the app expects nothing else. */
  onText(text: string): void
  /** Broken, refused, or closed by the other side. */
  onEnd(): void
}

export interface Socket {
  /** Settles once the message has left; fails when it can't. */
  send(message: string | Uint8Array<ArrayBuffer>): Promise<void>
  close(): void
}

const LOOK_EVERY_MS = 20

/** Browsers send no headers with a socket, so the token travels as a second protocol. The server never gives it back. */
export function openSocket({ url, protocol, accessToken, onText, onEnd }: SocketRequest): Socket {
  const socket = new WebSocket(url, [protocol, `bearer.${accessToken}`])
  socket.addEventListener('message', ({ data }: MessageEvent<unknown>) => typeof data === 'string' && onText(data))
  socket.addEventListener('close', onEnd)
  return {
    async send(message) {
      socket.send(message)
      while (socket.bufferedAmount > 0) {
        if (socket.readyState !== WebSocket.OPEN) throw new Error('socket_closed')
        await pause(LOOK_EVERY_MS)
      }
    },
    close: () => socket.close(1000),
  }
}
