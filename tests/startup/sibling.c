// Stands for a sibling library that is installed elsewhere.
int Answer(void);
int Answer(void) { return 42; }
