/** Groups the rows of a table by the recording that they belong to. */
export function byRecording<Row extends { recording_id: string }>(rows: Row[]): Map<string, Row[]> {
  const groups = new Map<string, Row[]>();
  for (const row of rows) {
    const group = groups.get(row.recording_id);
    if (group) group.push(row);
    else groups.set(row.recording_id, [row]);
  }
  return groups;
}
