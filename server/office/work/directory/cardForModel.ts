/*
 * Renders a capability card as a plain object small enough for a model, and counts the finished
 * works that may go with it. renderCardForModel tries ever tighter limits, measures the JSON of
 * each attempt and stops at the first that fits. buildTrackRecords makes a record for each
 * workspace with completed works; the renderer takes such a record as an optional part, and it
 * counts toward the size like the rest.
 */
import { clipLine } from '../clip.ts'
import type { CompletedWorks } from '../store/routing.ts'
import { type CapabilityCard, NAME_CHARS, SKILL_DESCRIPTION_CHARS } from './capabilityCard.ts'

/** What was done to the end there: good to know, and never a reason to choose. */
export interface TrackRecord {
  completed: number
  /**
   * Three kinds at most; completed comes from a separate total and isn't their sum.
   */
  byDataset: { dataset: string; count: number }[]
  /** How many more kinds there are. */
  otherKinds?: number
}

export interface CardSummary {
  text: string
  source: 'model' | 'assembled'
}

/**
 * Bytes of UTF-8 and not characters: a common Chinese character takes three, so 1536 bytes hold
 * about 512.
 */
const CARD_MAX_BYTES = 1536
const MAX_CARD_SKILLS = 16
const MAX_CARD_DATASETS = 12
const MAX_CARD_CONNECTORS = 8
const MAX_CARD_STAFF = 8
const MAX_TRACK_RECORD_KINDS = 3

/** From everything to the least that still tells the workspaces apart. */
const STEPS = [
  {
    purpose: 320,
    skills: MAX_CARD_SKILLS,
    description: SKILL_DESCRIPTION_CHARS,
    datasets: MAX_CARD_DATASETS,
  },
  { purpose: 200, skills: MAX_CARD_SKILLS, description: 40, datasets: MAX_CARD_DATASETS },
  { purpose: 120, skills: 12, description: 0, datasets: 8 },
  { purpose: 60, skills: 8, description: 0, datasets: 6 },
  { purpose: 0, skills: 6, description: 0, datasets: 4 },
]

/** As much of a card as its share of the model's attention allows; what is left out may be cited all the same. */
export function renderCardForModel(
  card: CapabilityCard,
  summary: CardSummary,
  trackRecord?: TrackRecord | null,
): object {
  // The iterator's map is lazy: a tighter step is rendered only after the one before proved too
  // large.
  const renderings = STEPS.values().map((step) => render(card, step, summary, trackRecord))
  let last: object = {}
  for (const rendering of renderings) {
    last = rendering
    if (Buffer.byteLength(JSON.stringify(rendering)) <= CARD_MAX_BYTES) break
  }
  // If even the tightest step is too large, its rendering is returned all the same.
  return last
}

function render(
  card: CapabilityCard,
  step: (typeof STEPS)[number],
  summary: CardSummary,
  trackRecord: TrackRecord | null | undefined,
): object {
  const shown = {
    skills: card.skills.slice(0, step.skills),
    datasets: card.datasets.slice(0, step.datasets),
    connectors: card.connectors.slice(0, MAX_CARD_CONNECTORS),
    staff: card.staff.slice(0, MAX_CARD_STAFF),
  }
  // The keys of shown must be names of lists on the card, since the full length is looked up by
  // them. With 40 skills and a step of 16, omitted gets skills: 24; a list shown whole has no
  // entry.
  const omitted = Object.entries(shown)
    .map(([list, entries]) => [list, card[list as keyof typeof shown].length - entries.length] as const)
    .filter(([, count]) => count > 0)
  return {
    workspaceId: card.workspaceId,
    name: card.displayName,
    summary: summary.text,
    summarySource: summary.source,
    purpose: card.purpose && step.purpose > 0 ? clipLine(card.purpose, step.purpose) : null,
    // A skill's own name is for machines: it stands in its ref alone.
    skills: shown.skills.map(({ ref, displayName, description }) => ({
      ref,
      ...(displayName && { name: displayName }),
      ...(description && step.description > 0 && { description: clipLine(description, step.description) }),
    })),
    datasets: shown.datasets.map(({ ref, label, role }) => ({ ref, ...(label && { label }), role })),
    connectors: shown.connectors.map(({ ref, name }) => ({ ref, name })),
    staff: shown.staff.map(({ ref, name, role }) => ({ ref, name, ...(role && { role }) })),
    ...(trackRecord && trackRecord.completed > 0 && { trackRecord }),
    ...(omitted.length > 0 && { omitted: Object.fromEntries(omitted) }),
    ...(card.incomplete.length > 0 && { incomplete: card.incomplete }),
  }
}

export function buildTrackRecords(
  cards: readonly CapabilityCard[],
  { totals, byDataset }: CompletedWorks,
  datasetLabels: ReadonlyMap<string, string>,
): Map<string, TrackRecord> {
  const records = new Map<string, TrackRecord>()
  for (const { workspaceId, datasets } of cards) {
    // A workspace without a total counts as 0 and gets no record.
    const completed = totals.find((total) => total.workspaceId === workspaceId)?.count ?? 0
    if (completed === 0) continue
    // With || an empty label falls through as a missing one does, down to the bare id.
    const nameOf = (id: string) =>
      datasets.find((dataset) => dataset.id === id)?.label ||
      clipLine(datasetLabels.get(id), NAME_CHARS) ||
      id
    // filter makes a new array, so sort leaves the caller's byDataset in its order. Equal counts
    // go by id.
    const kinds = byDataset
      .filter((kind) => kind.workspaceId === workspaceId)
      .sort((one, other) => other.count - one.count || (one.datasetId < other.datasetId ? -1 : 1))
    // Negative for fewer than three kinds. Five kinds give 2; three or fewer leave the field out.
    const otherKinds = kinds.length - MAX_TRACK_RECORD_KINDS
    records.set(workspaceId, {
      completed,
      byDataset: kinds
        .slice(0, MAX_TRACK_RECORD_KINDS)
        .map(({ datasetId, count }) => ({ dataset: nameOf(datasetId), count })),
      ...(otherKinds > 0 && { otherKinds }),
    })
  }
  return records
}
