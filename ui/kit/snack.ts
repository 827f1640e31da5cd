/** The style sheet fades a toast out in 200 ms. It is removed a little later, so that no frame is cut off. */
const EXIT_MS = 280;

/** "Saved." needs little time, and a long sentence enough to be read. */
const readingTime = (text: string) => Math.max(3400, text.length * 70);

/** The space between two toasts, and the space below them, as in the style sheet. */
const [GAP_PX, BELOW_PX] = [8, 28];

function toasts() {
  const shown = document.querySelector('.snacks');
  if (shown) return shown;
  const place = document.createElement('div');
  place.className = 'snacks';
  document.body.append(place);
  // A text takes more lines in a narrower window.
  new ResizeObserver(makeRoom).observe(place);
  return place;
}

/** Makes pages and dialogs end above the toasts that stay. */
function makeRoom() {
  const lasting = [...document.querySelectorAll<HTMLElement>('.snack.persist:not(.out)')];
  const height = lasting.reduce((sum, { offsetHeight }) => sum + offsetHeight + GAP_PX, 0);
  document.documentElement.style.setProperty('--lasting-toast', `${height && height + BELOW_PX}px`);
}

/**
 * Shows a toast instead of the previous one. With a duration of 0, it stays until the user clicks on it, even if others
 * follow. Returns a function that removes it.
 */
export function showSnack(text: string, durationMs = readingTime(text)): () => void {
  for (const earlier of document.querySelectorAll('.snack')) {
    if (!earlier.matches('.persist') || earlier.textContent === text) earlier.remove();
  }

  const snack = document.createElement('div');
  snack.className = 'snack';
  snack.textContent = text;
  snack.setAttribute('role', durationMs > 0 ? 'status' : 'alert');
  const leave = () => {
    snack.classList.add('out');
    makeRoom();
    setTimeout(() => snack.remove(), EXIT_MS);
  };
  if (durationMs > 0) {
    setTimeout(leave, durationMs);
  } else {
    snack.classList.add('persist');
    // A user who selects the text is about to copy it.
    snack.addEventListener('click', () => {
      if (!getSelection()?.toString()) leave();
    });
  }
  toasts().append(snack);
  makeRoom();
  return leave;
}
