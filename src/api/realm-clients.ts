/*
 * Builds a session holder and a request client bound to it, with optional coordination between the
 * two.
 */
import { createRequestClient, type RequestClient, type RequestClientOptions } from './request-client'
import type { SessionCoordination } from './request-types'
import { createSessionHolder, type SessionHolder } from './session-holder'

export interface RealmClients {
  readonly consumerSession: SessionHolder
  readonly consumer: RequestClient
}

/**
 * Both omitted options are made here, so a caller can't hand in a session that differs from the
 * returned one.
 */
export interface RealmClientsOptions extends Omit<RequestClientOptions, 'session' | 'sessionCoordination'> {
  coordinateConsumerSession?: (session: SessionHolder) => SessionCoordination | undefined
}

/** A session, signed out at first, and the client that sends under it. They are made and dropped together. */
export function createRealmClients(options: RealmClientsOptions): RealmClients {
  const { coordinateConsumerSession, ...clientOptions } = options
  const consumerSession = createSessionHolder('consumer')
  // The coordinator needs the holder, and the client needs both, hence this order. Without a hook
  // the client gets `undefined` here.
  const sessionCoordination = coordinateConsumerSession?.(consumerSession)
  return {
    consumerSession,
    consumer: createRequestClient({ ...clientOptions, session: consumerSession, sessionCoordination }),
  }
}
