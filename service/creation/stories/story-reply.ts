import type { ChatMessage } from '../creation-world'

/** What a message may carry besides its words. */
export interface MessageOrder {
  text: string
  clientRequestId?: string
  creationDeliveryRef?: { deliveryId: string }
  architectInvitationId?: string
  /** The offer whose story couldn't be written. */
  nativeWritingRetryOf?: string
}

export interface StoryReply {
  text: string
  /** What the end of the reply tells, once it stands in the chat. */
  receipt(answer: ChatMessage | undefined): object
}
