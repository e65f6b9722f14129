import { constants } from 'node:fs'

/**
 * How to open a file in a folder where agents work. One of them could put a pipe in its place: whoever opened that as
 * usual would wait for ever, and everybody else with them. Windows has neither.
 */
export const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)
