/*
 * Ends Tavlo when Command+Option+Shift+Q is pressed, even if Tavlo itself hangs, because this small, separate program
 * owns the hot key. Tavlo compiles it on the user's Mac and starts it with its own process id.
 *
 * It prints one line: "armed" if it has the hot key, "hotkey-failed" if it could not get it.
 */
#include <Carbon/Carbon.h>
#include <errno.h>
#include <pthread.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

#define MOST_PROCESSES 4096

static pid_t tavlo;

/* Appends the direct children of a process, except for this program. */
static int list_children(pid_t parent, pid_t *found, int count) {
  char command[64];
  long child;
  snprintf(command, sizeof command, "/usr/bin/pgrep -P %d", (int)parent);
  FILE *output = popen(command, "r");
  if (!output) return count;
  while (fscanf(output, "%ld", &child) == 1) {
    if (child > 1 && child != getpid() && count < MOST_PROCESSES) found[count++] = (pid_t)child;
  }
  pclose(output);
  return count;
}

/* Kills each child before its parent, and Tavlo last, so that no process is left that could start another one. */
static void kill_tree(pid_t root) {
  static pid_t waiting[MOST_PROCESSES];
  static pid_t tree[MOST_PROCESSES];
  int waiting_count = 1;
  int tree_count = 0;
  waiting[0] = root;
  while (waiting_count > 0 && tree_count < MOST_PROCESSES) {
    pid_t next = waiting[--waiting_count];
    int seen = 0;
    for (int i = 0; i < tree_count; i++) seen |= tree[i] == next;
    if (seen) continue;
    tree[tree_count++] = next;
    waiting_count = list_children(next, waiting, waiting_count);
  }
  while (tree_count > 0) kill(tree[--tree_count], SIGKILL);
}

static OSStatus hot_key_pressed(EventHandlerCallRef next, EventRef event, void *data) {
  (void)next;
  (void)event;
  (void)data;
  kill_tree(tavlo);
  exit(0);
}

/* Runs on a separate thread, so that nothing can keep this program alive after Tavlo has ended. */
static void *leave_with_tavlo(void *data) {
  (void)data;
  for (;;) {
    sleep(1);
    if (kill(tavlo, 0) != 0 && errno != EPERM) exit(0);
  }
  return NULL;
}

int main(int count, char **values) {
  char *end = NULL;
  long id = count > 1 ? strtol(values[1], &end, 10) : 0;
  if (id <= 0 || *end != '\0') {
    fprintf(stderr, "usage: force-quit-mac <process id of Tavlo>\n");
    return 1;
  }
  tavlo = (pid_t)id;

  /* Shows neither a Dock icon nor a menu bar. */
  ProcessSerialNumber self = {0, kCurrentProcess};
  TransformProcessType(&self, kProcessTransformToUIElementApplication);

  EventTypeSpec pressed = {kEventClassKeyboard, kEventHotKeyPressed};
  EventHotKeyID name = {0x54415651 /* TAVQ */, 1};
  EventHotKeyRef hot_key = NULL;
  OSStatus problem =
      InstallEventHandler(GetApplicationEventTarget(), NewEventHandlerUPP(hot_key_pressed), 1, &pressed, NULL, NULL);
  if (problem == noErr) {
    problem = RegisterEventHotKey(kVK_ANSI_Q, cmdKey | optionKey | shiftKey, name, GetApplicationEventTarget(), 0,
                                  &hot_key);
  }
  puts(problem == noErr ? "armed" : "hotkey-failed");
  fflush(stdout);

  pthread_t watch;
  if (pthread_create(&watch, NULL, leave_with_tavlo, NULL) != 0) return 1;
  RunApplicationEventLoop();
  return 0;
}
