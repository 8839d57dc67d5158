/*
 * Makes the chat calls of the creation API: each builds a path, sends the request and, in most
 * cases, decodes the reply before handing it on. The exceptions here are `listChats` and
 * `renameChat`, which return what `requestCreation` gives. Message pages come from a module of
 * their own.
 */
import { withQuery } from '@/lib/query'
import {
  decodeCancelledInput,
  decodeChat,
  decodeInputIntentPage,
  decodeMessageRequest,
  decodeReservedInput,
} from './chat-records'
import type { CreationChatApi, EnsureChatRequest } from './creation-chat-api'
import { creationPath, postCreation, requestCreation } from './creation-request'
import { fetchMessages } from './message-pages'

/**
 * `Required` turns optional members of the API into ones that `chatCalls` must supply.
 */
type ChatCalls = Pick<
  Required<CreationChatApi>,
  | 'listChats'
  | 'renameChat'
  | 'ensureChat'
  | 'fetchChat'
  | 'fetchMessages'
  | 'fetchMessageRequest'
  | 'reserveInputIntent'
  | 'cancelReservedInput'
  | 'fetchInputIntents'
>

export const chatCalls: ChatCalls = {
  listChats: ({ limit, cursor, signal }) => requestCreation(withQuery('/chats', { limit, cursor }), { signal }),
  renameChat: ({ chatId, title, signal }) =>
    requestCreation(creationPath`/chats/${chatId}`, { method: 'PATCH', body: { title }, signal }),
  ensureChat: async (request) => decodeChat(await postCreation('/chats', ensureChatBody(request))),
  fetchChat: async (chatId) => decodeChat(await requestCreation(creationPath`/chats/${chatId}`)),
  fetchMessages,

  async fetchMessageRequest({ chatId, clientRequestId, admissionOnly, signal }) {
    // `view` is 'admission' only when `admissionOnly` is true; otherwise its falsy value is passed
    // to `withQuery`.
    const path = creationPath`/chats/${chatId}/message-requests/${clientRequestId}`
    return decodeMessageRequest(
      await requestCreation(withQuery(path, { view: admissionOnly && 'admission' }), { signal }),
    )
  },
  // The chat id goes into the path, and all other fields form the body.
  reserveInputIntent: async ({ chatId, ...intent }) =>
    decodeReservedInput(await postCreation(creationPath`/chats/${chatId}/input-intents`, intent)),
  // Both ids are in the path, so no body is passed.
  cancelReservedInput: async ({ chatId, attemptId }) =>
    decodeCancelledInput(await postCreation(creationPath`/chats/${chatId}/input-intents/${attemptId}/cancel-reserved`)),
  fetchInputIntents: async ({ chatId, beforeSequence }) =>
    decodeInputIntentPage(
      await requestCreation(withQuery(creationPath`/chats/${chatId}/input-intents`, { beforeSequence })),
    ),
}

/**
 * Resuming names the chat itself. Any other operation sends the conversation id, as null when
 * absent, because JSON would drop an undefined field.
 */
function ensureChatBody({ operation, chatId, conversationId = null }: EnsureChatRequest): object {
  return operation === 'resume' ? { operation, chatId } : { operation, conversationId }
}
