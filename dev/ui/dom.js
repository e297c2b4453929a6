/** An element with its properties and children. Properties named `on…` are listeners. */
export function element(tag, properties = {}, ...children) {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(properties)) {
    if (name.startsWith('on')) made.addEventListener(name.slice(2), value);
    else if (name in made) made[name] = value;
    else made.setAttribute(name, value);
  }
  made.append(...children);
  return made;
}

/** A button that shows only a drawing, given as the path of its lines in a square of 16. */
export function iconButton(label, path, onclick) {
  const button = element('button', { type: 'button', className: 'icon', title: label, ariaLabel: label, onclick });
  button.innerHTML = `<svg aria-hidden="true" viewBox="0 0 16 16"><path d="${path}"/></svg>`;
  return button;
}

/** A site's sign: its icon, else a blank sheet. */
export function siteIcon(url = '') {
  const image = element('img', { alt: '', referrerPolicy: 'no-referrer' });
  /** The address that gave no picture; it is asked again after the next load of the page. */
  let missing = '';
  image.addEventListener('error', () => {
    missing = image.getAttribute('src');
    image.removeAttribute('src');
  });
  const icon = element('span', { className: 'site-icon' }, image);
  icon.show = (next) => {
    if (next !== missing) missing = '';
    if (!next) image.removeAttribute('src');
    else if (!missing && image.getAttribute('src') !== next) image.src = next;
  };
  icon.show(url);
  return icon;
}

/** A button that is busy while its action runs, and says what went wrong. */
export function actionButton(label, action, properties = {}) {
  const button = element('button', { type: 'button', textContent: label, ...properties });
  button.addEventListener('click', async () => {
    button.disabled = true;
    button.title = '';
    try {
      await action();
    } catch (error) {
      button.title = error.message;
      announce(error.message);
    } finally {
      button.disabled = false;
    }
  });
  return button;
}

let notice;
/** A short message at the window's upper edge, where no browser page covers it. */
export function announce(text) {
  notice?.remove();
  const shown = element('p', { className: 'notice', role: 'alert', textContent: text });
  notice = shown;
  document.body.append(shown);
  setTimeout(() => shown.remove(), 6000);
}
