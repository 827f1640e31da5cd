import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Icon } from '.';

type EditableTitleProps = {
  value: string;
  /** In place of an empty title. */
  fallback?: string;
  /** When it rejects, the old title returns; telling the user is up to the caller. */
  onCommit?: (title: string) => unknown;
  readOnly?: boolean;
};

/** A title that turns into a text field when it is clicked. */
export function EditableTitle({ value, fallback = 'Untitled', onCommit, readOnly = false }: EditableTitleProps) {
  const [text, setText] = useState(value);
  const [editing, setEditing] = useState(false);
  // The field loses the focus as it closes, which must not commit a second time.
  const open = useRef(false);

  const show = (title: string) => {
    open.current = false;
    setText(title);
    setEditing(false);
  };
  useEffect(() => {
    open.current = false;
    setText(value);
    setEditing(false);
  }, [value]);

  if (readOnly) return <span className="editable-title">{value || fallback}</span>;

  const commit = async () => {
    if (!open.current) return;
    const title = text.trim() || fallback;
    show(title);
    if (title === value) return;
    try {
      await onCommit?.(title);
    } catch {
      show(value);
    }
  };
  const press = ({ key, nativeEvent }: KeyboardEvent) => {
    // While a script is being composed, Enter ends the composition and not the title.
    if (key === 'Enter' && !nativeEvent.isComposing) void commit();
    if (key === 'Escape') show(value);
  };
  const edit = () => {
    open.current = true;
    setEditing(true);
  };

  if (editing) {
    return (
      <input
        type="text"
        className="editable-title"
        // biome-ignore lint/a11y/noAutofocus: the click that opens the field is meant for it
        autoFocus
        aria-label="Edit title"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={press}
        onBlur={commit}
      />
    );
  }
  return (
    <button type="button" className="editable-title" onClick={edit}>
      {text || fallback}
      <Icon name="edit" size={16} label="Edit title" />
    </button>
  );
}
