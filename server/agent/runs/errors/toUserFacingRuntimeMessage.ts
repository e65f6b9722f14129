const RUNTIME_LABEL = 'AI 运行时'

/** Only whole words: paths, model names, packages and identifiers are needed as they are. */
const wholeWord = (name: string, flags: string) => new RegExp(`(?<![\\w./-])(?:${name})(?![\\w-])`, flags)

/** The longest names first, or "Code" would be left standing. */
const PRODUCT_NAMES = [
  wholeWord('Claude\\s+(?:Agent\\s+SDK|Code\\s+CLI|Code|CLI)', 'gi'),
  wholeWord('Anthropic', 'g'),
  wholeWord('Claude', 'g'),
]

/** The models come from many makers: the names of the program that runs them would only mislead a reader. */
export function toUserFacingRuntimeMessage<Message>(message: Message): Message {
  if (typeof message !== 'string') return message
  return PRODUCT_NAMES.reduce<string>((text, name) => text.replace(name, RUNTIME_LABEL), message) as Message
}
