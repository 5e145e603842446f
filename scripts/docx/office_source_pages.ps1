# The pages of an open document with their printed numbers. A number that can't be proved is left out, never guessed.

$MorvekWord = @{
    PageField = 33; GroupShape = 6
    Primary = 1; FirstPage = 2; EvenPages = 3
    DisplayedPage = 1; PhysicalPage = 3; PageStatistic = 2
    GoToPage = 1; GoToAbsolute = 1
    Arabic = 0; UpperRoman = 1; LowerRoman = 2
}
# A page number that was typed, between the Chinese characters for "number" and "page".
$MorvekTypedPageNumber = '^\u7b2c\s*([0-9]{1,6})\s*\u9875$'
# PAGE \* roman \* MERGEFORMAT
$MorvekPlainPageCode = '^\s*PAGE(\s*\\\*\s*(MERGEFORMAT|Arabic|roman|alphabetic))*\s*$'

function Format-MorvekPageLabel([int]$Number, [int]$Style) {
    if ($Number -lt 0 -or $Number -gt 999999) { return $null }
    if ($Style -eq $MorvekWord.Arabic) { return [string]$Number }
    $isRoman = $Style -eq $MorvekWord.UpperRoman -or $Style -eq $MorvekWord.LowerRoman
    if (-not $isRoman -or $Number -lt 1 -or $Number -gt 3999) { return $null }

    $values = 1000, 900, 500, 400, 100, 90, 50, 40, 10, 9, 5, 4, 1
    $letters = 'M', 'CM', 'D', 'CD', 'C', 'XC', 'L', 'XL', 'X', 'IX', 'V', 'IV', 'I'
    $label = ''
    for ($index = 0; $index -lt $values.Count; $index++) {
        while ($Number -ge $values[$index]) {
            $label += $letters[$index]
            $Number -= $values[$index]
        }
    }
    if ($Style -eq $MorvekWord.LowerRoman) { return $label.ToLowerInvariant() }
    return $label
}

function Get-MorvekFieldLabel([string]$Code, $Story, $Number) {
    if ($null -eq $Number -or $Code -notmatch $MorvekPlainPageCode) { return $null }
    # Letters are no label, and the style of the story would give one that isn't printed.
    if ($Code -match 'alphabetic') { return $null }
    if ($Code -cmatch '\\\*\s*Arabic') { $style = $MorvekWord.Arabic }
    elseif ($Code -cmatch '\\\*\s*roman') { $style = $MorvekWord.LowerRoman }
    elseif ($Code -cmatch '\\\*\s*ROMAN') { $style = $MorvekWord.UpperRoman }
    else { $style = [int]$Story.PageNumbers.NumberStyle }
    return Format-MorvekPageLabel $Number $style
}

function Add-MorvekShapeRanges($Shapes, $Ranges, [int]$Depth) {
    if ($Depth -gt 8) { return }
    for ($index = 1; $index -le $Shapes.Count; $index++) {
        $shape = $Shapes.Item($index)
        if ($shape.Visible -eq 0) { continue }
        if ($shape.Type -eq $MorvekWord.GroupShape) {
            Add-MorvekShapeRanges $shape.GroupItems $Ranges ($Depth + 1)
            continue
        }
        # Lines and pictures have no text frame.
        try {
            if ($shape.TextFrame.HasText) { [void]$Ranges.Add($shape.TextFrame.TextRange) }
        } catch { }
    }
}

# One record for each visible page field of a header or footer, also in its text boxes.
function Get-MorvekPageFields($Story, $Number) {
    $ranges = New-Object Collections.ArrayList
    [void]$ranges.Add($Story.Range)
    $shapes = $null
    # Some releases fail where no shape is anchored.
    try { $shapes = $Story.Range.ShapeRange } catch { }
    if ($null -ne $shapes) { Add-MorvekShapeRanges $shapes $ranges 0 }

    foreach ($range in $ranges) {
        for ($index = 1; $index -le $range.Fields.Count; $index++) {
            $field = $range.Fields.Item($index)
            if ($field.Type -ne $MorvekWord.PageField -or $field.Result.Font.Hidden) { continue }
            [pscustomobject]@{ Label = (Get-MorvekFieldLabel $field.Code.Text $Story $Number) }
        }
    }
}

function Get-MorvekTypedPageNumber($Story) {
    if (([string]$Story.Range.Text).Trim() -match $MorvekTypedPageNumber) { return $Matches[1] }
    return $null
}

function Test-MorvekPrintedPageNumbers($Document) {
    $spent = [Diagnostics.Stopwatch]::StartNew()
    for ($index = 1; $index -le $Document.Sections.Count; $index++) {
        $section = $Document.Sections.Item($index)
        foreach ($kind in 'Footers', 'Headers') {
            foreach ($variant in $MorvekWord.Primary, $MorvekWord.FirstPage, $MorvekWord.EvenPages) {
                $story = $section.$kind.Item($variant)
                if ($story.Exists) {
                    if ($null -ne (Get-MorvekTypedPageNumber $story)) { return $true }
                    if (@(Get-MorvekPageFields $story $null).Count -gt 0) { return $true }
                }
                if ($spent.ElapsedMilliseconds -gt 3000) { return $false }
            }
        }
    }
    return $false
}

function Get-MorvekPageAt($Document, [int]$Position, [int]$Information) {
    return [int]$Document.Range($Position, $Position).Information($Information)
}

function Get-MorvekPageLabel($Document, [int]$Start, [int]$Page) {
    try {
        $section = $Document.Range($Start, $Start).Sections.Item(1)
        $sectionStart = [int]$section.Range.Start
        # The section's own break may stand on the next page already.
        $sectionEnd = [Math]::Max($sectionStart, [int]$section.Range.End - 2)
        $firstPage = Get-MorvekPageAt $Document $sectionStart $MorvekWord.PhysicalPage
        $lastPage = Get-MorvekPageAt $Document $sectionEnd $MorvekWord.PhysicalPage
        $displayed = Get-MorvekPageAt $Document $Start $MorvekWord.DisplayedPage

        $variant = $MorvekWord.Primary
        if ($Page -eq $firstPage -and $section.PageSetup.DifferentFirstPageHeaderFooter) {
            $variant = $MorvekWord.FirstPage
        } elseif ($displayed % 2 -eq 0 -and $section.PageSetup.OddAndEvenPagesHeaderFooter) {
            $variant = $MorvekWord.EvenPages
        }

        foreach ($kind in 'Footers', 'Headers') {
            $story = $section.$kind.Item($variant)
            if (-not $story.Exists) { continue }
            $fields = @(Get-MorvekPageFields $story $displayed)
            if ($fields.Count -gt 0) {
                foreach ($field in $fields) {
                    if ($null -eq $field.Label -or $field.Label -cne $fields[0].Label) { return $null }
                }
                return $fields[0].Label
            }
            # A typed number is the same on every page, so it tells only of a section of one page.
            $typed = Get-MorvekTypedPageNumber $story
            if ($firstPage -eq $lastPage -and $null -ne $typed) { return $typed }
        }
    } catch { }
    return $null
}

function Get-MorvekPageStart($Document, [int]$Page) {
    return [int]$Document.GoTo($MorvekWord.GoToPage, $MorvekWord.GoToAbsolute, $Page).Start
}

function Write-MorvekOfficeSourcePages($Document, [string]$Path) {
    $pages = New-Object Collections.ArrayList
    if (Test-MorvekPrintedPageNumbers $Document) {
        [void]$Document.Repaginate()
        $count = [int]$Document.ComputeStatistics($MorvekWord.PageStatistic)
        if ($count -lt 1 -or $count -gt 10000) { throw 'Unsupported page count.' }

        $spent = [Diagnostics.Stopwatch]::StartNew()
        $start = Get-MorvekPageStart $Document 1
        for ($page = 1; $page -le $count; $page++) {
            if ($spent.ElapsedMilliseconds -gt 20000) { throw 'Optional source pagination exceeded its budget.' }
            if ($page -lt $count) { $stop = Get-MorvekPageStart $Document ($page + 1) }
            else { $stop = [int]$Document.Content.End }
            if ((Get-MorvekPageAt $Document $start $MorvekWord.PhysicalPage) -ne $page -or $stop -lt $start) {
                throw 'Cannot prove original page boundary.'
            }
            $range = $Document.Range($start, $stop)
            $range.TextRetrievalMode.IncludeFieldCodes = $false
            $range.TextRetrievalMode.IncludeHiddenText = $false
            $label = Get-MorvekPageLabel $Document $start $page
            [void]$pages.Add([ordered]@{ pageNumber = $page; label = $label; text = [string]$range.Text })
            $start = $stop
        }
    }
    $map = [ordered]@{ version = 1; pages = $pages.ToArray() }
    [IO.File]::WriteAllText($Path, (ConvertTo-Json $map -Compress -Depth 6), (New-Object Text.UTF8Encoding($false)))
}
