/** The variable with the mark of an agent, which everything inherits that the agent starts. */
export const AGENT_MARK = 'KAVRO_AGENT_PROCESS'
