/*
 * Wraps route handlers so that they get the signed-in account, its world's creation data and,
 * where wanted, one of that account's chats, each wrapper building on the one before.
 */
import type { Person } from '../people'
import { Refusal } from '../replies'
import { signedIn, type Call, type Handler } from '../router'
import { creationOf, type Chat, type CreationWorld } from './creation-world'
import { addSampleChats } from './sample-chats'

export const ROOT = '/api/v1/creation'

export type CreationCall = Call & { account: Person; creation: CreationWorld }
export type ChatCall = CreationCall & { chat: Chat }

/**
 * The sample chats are added only when the world's creation data is first made.
 */
export const inCreation = (handler: Handler<CreationCall>): Handler =>
  signedIn((call) => handler({ ...call, creation: creationOf(call.world, addSampleChats) }))

export const inChat = (handler: Handler<ChatCall>): Handler =>
  inCreation((call) => handler({ ...call, chat: requireChat(call, call.params.chatId) }))

export function requireChat({ creation, account }: CreationCall, chatId = ''): Chat {
  const chat = creation.chats.get(decodeURIComponent(chatId))
  // A chat that doesn't exist has no owner and fails the same comparison, so the answer doesn't
  // tell whether somebody else has a chat with this id.
  if (chat?.ownerId !== account.userId) throw new Refusal(404, 'creation_chat_not_found', '对话不存在')
  return chat
}
