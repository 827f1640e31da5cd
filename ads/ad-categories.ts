/** The few broad topics that an ad may be chosen by, and the words by which they are recognised in a recording. */

export const CATEGORY_LABELS = {
  sales: 'Sales',
  crm: 'CRM',
  hiring: 'Hiring',
  design: 'Design',
  project_management: 'Project management',
  marketing: 'Marketing',
  finance: 'Finance',
  dev_tools: 'Developer tools',
  creator_video: 'Creator video',
  hardware_office: 'Hardware and office',
  general: 'General',
} as const;

type AdCategory = keyof typeof CATEGORY_LABELS;
export const AD_CATEGORIES = Object.keys(CATEGORY_LABELS) as AdCategory[];

export type AdTopic = { category: AdCategory; tags: string[]; source: 'ai' | 'keyword' };

/** If several topics fit equally well, the first one counts. */
const KEYWORDS: Record<Exclude<AdCategory, 'general'>, string> = {
  sales: 'sales sell selling pipeline deal deals prospect quota revenue',
  crm: 'crm customer contact lead leads salesforce hubspot',
  hiring: 'hire hiring recruit recruitment interview candidate job jobs',
  design: 'design designer ui ux wireframe prototype brand figma',
  project_management: 'project projects linear sprint backlog roadmap kanban jira asana',
  marketing: 'marketing campaign seo ads advert content social newsletter',
  finance: 'finance financial budget accounting invoice payroll tax cfo',
  dev_tools: 'developer developers engineering code coding api software devops github',
  creator_video: 'video creator stream streaming podcast edit editing youtube vimeo',
  hardware_office: 'hardware office desk monitor keyboard webcam microphone laptop equipment',
};

const isAdCategory = (value: string): value is AdCategory => Object.hasOwn(CATEGORY_LABELS, value);

const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

export function classifyByKeywords(title: string, tags: readonly string[]): AdCategory {
  const words = new Set([title, ...tags].flatMap(wordsOf));
  let best: { category: AdCategory; found: number } = { category: 'general', found: 0 };
  for (const [category, keywords] of Object.entries(KEYWORDS)) {
    const found = keywords.split(' ').filter((word) => words.has(word)).length;
    if (found > best.found) best = { category: category as AdCategory, found };
  }
  return best.category;
}

// --- Topic tags -----------------------------------------------------------------------------------------------------

const TAGS_MAX = 5;
const TAG_MAX_CHARS = 30;

/** Addresses, handles and what looks like somebody's name. */
const PERSONAL = [
  /https?:\/\//i,
  /\bwww\./i,
  /[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/i,
  /@[\p{L}\p{N}_.]/u,
  /\b[A-Z][a-z]+\s+[A-Z][a-z]+\b/,
];

const looksPersonal = (text: string) => PERSONAL.some((pattern) => pattern.test(text));

function cleanTag(value: unknown): string {
  const text = String(value ?? '');
  if (looksPersonal(text)) return '';
  return text
    .trim()
    .toLowerCase()
    .replace(/\s+/g, '_')
    .replace(/[^a-z0-9_]/g, '')
    .replace(/_+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, TAG_MAX_CHARS);
}

const cleanTags = (values: readonly unknown[]) => values.map(cleanTag).filter((tag) => tag.length >= 2);

/** Sorts the values by how often they occur. Equally frequent ones stay in order. */
function mostFrequent<Value>(values: readonly Value[]): Value[] {
  const counts = new Map<Value, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].sort(([, a], [, b]) => b - a).map(([value]) => value);
}

/** Returns the most frequent topic of several recordings, for an ad request. */
export const pickCategory = (values: readonly string[]): AdCategory | null =>
  mostFrequent(values.map((value) => value.trim().toLowerCase()).filter(isAdCategory))[0] ?? null;

export const pickTags = (values: readonly unknown[]) => mostFrequent(cleanTags(values)).slice(0, TAGS_MAX);

// --- The answer of a model ------------------------------------------------------------------------------------------

/** Null when the answer names none of the topics. */
export function readTopic(answer: string): AdTopic | null {
  const [start, end] = [answer.indexOf('{'), answer.lastIndexOf('}')];
  try {
    const { category, tags } = JSON.parse(end > start && start >= 0 ? answer.slice(start, end + 1) : answer) ?? {};
    const named = String(category ?? '')
      .trim()
      .toLowerCase();
    if (!isAdCategory(named)) return null;
    const cleaned = [...new Set(cleanTags(Array.isArray(tags) ? tags : []))].slice(0, TAGS_MAX);
    return { category: named, tags: cleaned, source: 'ai' };
  } catch {
    return null;
  }
}
