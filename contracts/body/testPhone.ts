/** What a phone says of itself, for tests. */
export const PHONE = {
  protocol: 1,
  kind: 'ios',
  access: 'direct',
  venue: 'private',
  identity: 'strong',
  density: 'page',
  ceiling: 'handoff',
  seenSignal: 'explicit',
  wake: 'envelope_fetch',
  contentLeavesInstance: false,
  senses: ['text', 'voice', 'share'],
  expressions: ['text', 'card', 'page'],
  presenceSignals: ['foreground', 'background'],
  attached: [],
}
